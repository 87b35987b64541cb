#pragma once

#include "cmdlist/command_list.h"

// The GPU has 32 KiB for the constants that it pushes into the threads of all stages.

namespace BRIVO {

// Shares them out anew among these stages (`StageBit`s) and all that have had a share in the list.
void AllocatePushConstants(CommandList& list, u32 stages);

// Called in front of each command for the constants of a pixel shader, on GPUs that forget its share.
void RenewPixelPushConstants(CommandList& list);

}  // namespace BRIVO
