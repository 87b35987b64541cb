#pragma once

#include "base/handle.h"
#include "pipeline/root_signature.h"

namespace BRIVO {

// The older `Arguments` hold an older description. Both make the same root signature.
template <class Arguments>
void CreateRootSignature(Device& device, const Arguments* arguments, HandleRecord* handle) {
    CreateThroughRecord<RootSignature>(handle, device, *Require(Require(arguments)->description));
}

}  // namespace BRIVO
