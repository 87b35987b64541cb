#pragma once

#include "gpu/compute_state.h"

namespace BRIVO {

class CommandList;
struct ComputePipelineState;

// Makes an injected kernel's constants, and its binding table if it has one, from the list's root arguments
// and from the views that they name. Returns the commands that run it with them.
ComputeKernel BuildComputeBindings(CommandList& list, const ComputePipelineState& pipeline);

}  // namespace BRIVO
