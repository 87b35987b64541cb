#include "entry/device/root_signatures.h"

#include "pipeline/root_signature.h"

namespace BRIVO {

void CreateRootSignature(Device& device, const ddi::CreateRootSignatureArguments* arguments,
                         HandleRecord* handle) {
    CreateThroughRecord<RootSignature>(handle, device, *Require(Require(arguments)->description));
}

void CreateRootSignature_v2(Device& device, const ddi::OlderCreateRootSignatureArguments* arguments,
                            HandleRecord* handle) {
    CreateThroughRecord<RootSignature>(handle, device, *Require(Require(arguments)->description));
}

void DestroyRootSignature(Device&, HandleRecord* handle) {
    DestroyThroughRecord<RootSignature>(handle);
}

}  // namespace BRIVO
