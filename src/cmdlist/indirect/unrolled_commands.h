#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/indirect_call.h"

// Writes a block of commands for each possible draw or dispatch of a simple signature. The list must be ready
// to draw or dispatch.

namespace BRIVO {

void ExecuteIndirectDraws(CommandList& list, const IndirectCall& call);
void ExecuteIndirectDispatches(CommandList& list, const IndirectCall& call,
                               const ComputePipelineState& pipeline);

}  // namespace BRIVO
