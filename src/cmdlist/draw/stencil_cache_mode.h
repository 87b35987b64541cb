#pragma once

#include "cmdlist/command_list.h"

// For some applications the GPU's stencil cache is put into a faster mode while their draws allow it. Each
// change drains the pipeline. Lists begin in the normal mode, and return to it before switching buffers.

namespace BRIVO {

void BeginStencilCacheMode(CommandList& list);
void UpdateStencilCacheOptimisation(CommandList& list, const GraphicsPipelineState& pipeline);
// Called before another buffer is selected.
void LeaveStencilCacheMode(CommandList& list);

}  // namespace BRIVO
