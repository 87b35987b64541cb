#pragma once

#include "base/bytes.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

struct Device;

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle);

// The descriptions of older interfaces end after `Bytes`.
template <std::size_t Bytes>
void CreateOlderPipelineState(Device& device, const void* description, HandleRecord* handle,
                              u64 runtimeHandle) {
    const auto newest = base::LoadFirst<ddi::PipelineStateDescription>(Require(description), Bytes);
    CreatePipelineState(device, &newest, handle, runtimeHandle);
}
// Interface 10
void CreateUnnamedPipelineState(Device& device, const void* description, HandleRecord* handle);
// Interface 2
void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);
void DestroyPipelineState(Device& device, HandleRecord* handle);

}  // namespace BRIVO
