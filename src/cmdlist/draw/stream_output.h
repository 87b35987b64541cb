#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Null views unbind.
void SoSetTargets(CommandList& list, u32 firstSlot, u32 count, const ddi::StreamOutputBufferView* views);

// Binds the targets. Every draw does this again, to continue where the last one stopped, so
// Dirty::StreamOutput stays raised while any target is bound.
void EmitStreamOutputBuffers(CommandList& list);

}  // namespace BRIVO
