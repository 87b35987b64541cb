#include "cmdlist/bundle_entry.h"
#include "cmdlist/draw/view_instancing.h"

namespace BRIVO {

void Bundle::ClearBundleCalls() {
    first_ = nullptr;
    end_ = &first_;
    memory_.release();
}

void Bundle::Append(BundleCall& call) {
    *end_ = &call;
    end_ = &call.next;
}

void Bundle::ReplayOn(HandleRecord* list) const {
    for (const BundleCall* call = first_; call != nullptr; call = call->next) call->replay(*call, list);
}

void ResetBundle(Bundle& bundle, const void*) {
    bundle.ClearBundleCalls();
}

void CloseBundle(Bundle&) {}

void ExecuteBundle(CommandList& list, const HandleRecord* handle) {
    const Bundle& bundle = BundleFromHandle(handle);
    SetViewInstanceMask(list, 0);
    TimingRecord& timing = list.state.timing;
    timing.firstMarker = timing.markers.empty() ? 0 : timing.markers.back();
    bundle.ReplayOn(list.handle);
    timing.firstMarker = 0;
}

}  // namespace BRIVO
