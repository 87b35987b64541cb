#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/command_signature.h"

// Draws and dispatches whose arguments only the GPU reads. A few that change no state are unrolled: the
// command streamer loads their numbers into registers. For all others a kernel generates commands.

namespace BRIVO {

// `count` has no resource when all commands are to run. Afterwards all state is as the application last set
// it, also what the commands have changed.
void ExecuteIndirect(CommandList& list, const CommandSignature& signature, u32 maximumCount,
                     ddi::BufferPlacement arguments, ddi::BufferPlacement count);

}  // namespace BRIVO
