#pragma once

#include "gpu/compute_state.h"

namespace BRIVO {

class CommandList;
struct ComputePipelineState;

// Whether the constants are followed by the place that each dword of the root arguments has among them, which
// the patch kernel of indirect dispatches needs.
enum class ArgumentPlaces { Omitted, Appended };

// Makes an injected kernel's constants, and its binding table if it has one, from the list's root arguments
// and from the views that they name. Returns the commands that run it with them.
ComputeKernel BuildComputeBindings(CommandList& list, const ComputePipelineState& pipeline,
                                   ArgumentPlaces places = ArgumentPlaces::Omitted);

}  // namespace BRIVO
