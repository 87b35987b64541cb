#include "entry/device/entry.h"

#include "passes/reported_failure.h"

namespace BRIVO {

void ReportDeviceError(const HandleRecord* handle, HRESULT result) noexcept {
    if (passes::ReportedFailure::Keep(result)) return;
    if (handle == nullptr || handle->object == nullptr) return;
    const Device& device = *static_cast<Device*>(handle->object);
    device.coreLayer->SetError(device.runtimeHandle, result);
}

}  // namespace BRIVO
