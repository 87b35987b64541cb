#include "entry/device/entry.h"

namespace BRIVO {

void ReportDeviceError(const HandleRecord* handle, HRESULT result) noexcept {
    if (handle == nullptr || handle->object == nullptr) return;
    const Device& device = *static_cast<Device*>(handle->object);
    device.coreLayer->SetError(device.runtimeHandle, result);
}

}  // namespace BRIVO
