#pragma once

#include "ddi/pipeline_state.h"

namespace BRIVO {

struct Device;

// The runtime's description ends after `bytes`.
void CreatePipelineStateFrom(Device& device, const void* description, std::size_t bytes, HandleRecord* handle,
                             u64 runtimeHandle);

template <std::size_t Bytes = sizeof(ddi::PipelineStateDescription)>
void CreatePipelineState(Device& device, const void* description, HandleRecord* handle, u64 runtimeHandle) {
    CreatePipelineStateFrom(device, description, Bytes, handle, runtimeHandle);
}
// Interface 10
void CreateUnnamedPipelineState(Device& device, const void* description, HandleRecord* handle);
// Interface 2
void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);
void DestroyPipelineState(Device& device, HandleRecord* handle);

}  // namespace BRIVO
