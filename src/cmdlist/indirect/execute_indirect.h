#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/command_signature.h"

// Draws and dispatches whose arguments only the GPU reads. Short calls that have no count buffer and change
// no state are unrolled: the command streamer loads the arguments into registers. For all other calls a
// kernel generates commands.

namespace BRIVO {

// `count` has no resource if all commands are to run. Afterwards all state is as the application last set it,
// even if the commands have changed it.
void ExecuteIndirect(CommandList& list, const CommandSignature& signature, u32 maximumCount,
                     ddi::BufferPlacement arguments, ddi::BufferPlacement count);

}  // namespace BRIVO
