#pragma once

#include "core/device.h"
#include "ddi/pipeline_state.h"

namespace BRIVO {

void CreatePipelineState(Device& device, const ddi::PipelineStateDescription* description,
                         HandleRecord* handle, u64 runtimeHandle);
// Interface 0xC000A
void CreateUnnamedPipelineState(Device& device, const ddi::PipelineStateDescription* description,
                                HandleRecord* handle);
// Interface 0xC0002
void CreateOldestPipelineState(Device& device, const ddi::OlderCreatePipelineStateArguments* arguments);
void DestroyPipelineState(Device& device, HandleRecord* handle);

}  // namespace BRIVO
