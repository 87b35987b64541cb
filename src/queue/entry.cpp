#include "queue/entry.h"

namespace BRIVO {

void ReportQueueError(const HandleRecord* handle, HRESULT result) noexcept {
    if (handle == nullptr || handle->object == nullptr) return;
    const Device& device = static_cast<CommandQueue*>(handle->object)->device;
    device.coreLayer->SetError(device.runtimeHandle, result);
}

}  // namespace BRIVO
