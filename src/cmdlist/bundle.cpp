#include "cmdlist/bundle_entry.h"

namespace BRIVO {

void Bundle::Clear() {
    first_ = nullptr;
    end_ = &first_;
    memory_.release();
}

void Bundle::Append(Call& call) {
    *end_ = &call;
    end_ = &call.next;
}

void Bundle::ReplayOn(HandleRecord* list) const {
    for (const Call* call = first_; call != nullptr; call = call->next) call->replay(*call, list);
}

void ResetBundle(Bundle& bundle, const void*) {
    bundle.Clear();
}

void CloseBundle(Bundle&) {}

void ExecuteBundle(CommandList& list, const HandleRecord* bundle) {
    BundleFromHandle(bundle).ReplayOn(list.handle);
}

}  // namespace BRIVO
