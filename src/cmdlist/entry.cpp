#include "cmdlist/entry.h"

#include "passes/reported_failure.h"

namespace BRIVO {

void ReportCommandListError(const HandleRecord* handle, HRESULT result) noexcept {
    if (passes::ReportedFailure::Keep(result)) return;
    if (handle == nullptr || handle->object == nullptr) return;
    const ListObject& list = *static_cast<ListObject*>(handle->object);
    list.device.coreLayer->SetCommandListError(list.runtimeHandle, result);
}

}  // namespace BRIVO
