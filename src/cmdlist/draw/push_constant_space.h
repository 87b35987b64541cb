#pragma once

#include "cmdlist/command_list.h"

// The GPU has 32 KiB for the constants that it pushes into the threads of all stages.

namespace BRIVO {

// Divides the space anew, among the vertex and pixel stages, `stages` (a set of `StageBit`s), and those that
// already have a share in this list.
void AllocatePushConstants(CommandList& list, u32 stages);

// Called before each command for the constants of a pixel shader. Every 50th call writes the stage's share
// again, for GPUs that forget it.
void RenewPixelPushConstants(CommandList& list);

}  // namespace BRIVO
