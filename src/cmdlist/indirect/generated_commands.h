#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/indirect/indirect_call.h"

// Reserves a slot for each possible command, has the signature's patch kernel fill the slots, and calls them.
// The kernel runs each time that the list does. The list must be ready to draw or dispatch.

namespace BRIVO {

void RecordGeneratedDraws(CommandList& list, const IndirectCall& call);
void RecordGeneratedDispatches(CommandList& list, const IndirectCall& call,
                               const ComputePipelineState& pipeline);

}  // namespace BRIVO
