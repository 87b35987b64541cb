#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Writes what differs from the pipeline state that the GPU has, or all of it behind other work, and raises
// the flags of the state that follows from it.
void EmitGraphicsPipelineState(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
