#pragma once

#include "core/device.h"
#include "ddi/root_signature.h"

namespace BRIVO {

void CreateRootSignature(Device& device, const ddi::CreateRootSignatureArguments* arguments,
                         HandleRecord* handle);
void CreateRootSignature_v2(Device& device, const ddi::OlderCreateRootSignatureArguments* arguments,
                            HandleRecord* handle);
void DestroyRootSignature(Device& device, HandleRecord* handle);

}  // namespace BRIVO
