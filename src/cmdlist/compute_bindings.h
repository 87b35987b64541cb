#pragma once

#include "gpu/compute_state.h"

namespace BRIVO {

class CommandList;
class ComputePipelineState;

// Whether the constants are followed by a table, which the patch kernel of indirect dispatches needs. For
// each dword of the root arguments, it has the offset in the constants, or RunTimeParameters::NoPlace.
enum class ArgumentPlaces { Omitted, Appended };

// Makes an injected kernel's constants, and its binding table if it has one, from the list's root arguments
// and from the views that they name. Returns the commands that run the kernel with them.
ComputeKernel BuildComputeBindings(CommandList& list, const ComputePipelineState& pipeline,
                                   ArgumentPlaces places = ArgumentPlaces::Omitted);

}  // namespace BRIVO
