#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Makes sure that the state heap's chunk has room for this many binding-table entries and surface states. If
// that takes a new chunk, tells the GPU its address, and the next draw writes all binding tables again.
void MakeRoomForSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates);

// Reserves a binding table, and makes room for surface states in the same chunk. Later commands in the
// selected buffer can use both. If this takes a new chunk, they can no longer use tables reserved earlier.
CommandSpace ReserveSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates);

}  // namespace BRIVO
