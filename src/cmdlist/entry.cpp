#include "cmdlist/entry.h"

namespace BRIVO {

void ReportCommandListError(const HandleRecord* handle, HRESULT result) noexcept {
    if (handle == nullptr || handle->object == nullptr) return;
    const ListObject& list = *static_cast<ListObject*>(handle->object);
    list.device.coreLayer->SetCommandListError(list.runtimeHandle, result);
}

}  // namespace BRIVO
