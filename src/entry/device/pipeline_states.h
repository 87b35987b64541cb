#pragma once

#include "core/device.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle);
// Interface 10
void CreateUnnamedPipelineState(Device& device, const ddi::PipelineStateDescription* description,
                                HandleRecord* handle);
// Interface 2
void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);
void DestroyPipelineState(Device& device, HandleRecord* handle);

}  // namespace BRIVO
