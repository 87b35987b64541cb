#pragma once

#include "base/handle.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

// Accepts the newest `Arguments` and the older ones, which hold an older description. Both create the same
// root signature.
template <class Arguments>
void CreateRootSignature(Device& device, const Arguments* arguments, HandleRecord* handle) {
    CreateThroughRecord<RootSignature>(handle, device, *Require(Require(arguments)->description));
}

}  // namespace BRIVO
