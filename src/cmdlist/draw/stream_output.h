#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Null views unbind.
void SoSetTargets(CommandList& list, u32 firstSlot, u32 count, const ddi::StreamOutputBufferView* views);

// Every draw binds the targets anew, so that it goes on where the last one has stopped: the flag stays raised
// while there are any.
void EmitStreamOutputBuffers(CommandList& list);

}  // namespace BRIVO
