#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Makes sure that the state heap's chunk has room for so many entries of tables and surface states. Where
// that takes a new chunk, the GPU is told, and the next draw writes its tables again.
void MakeRoomForSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates);

// A binding table, and room for as many surface states in its reach. Commands of the selected buffer find
// both from here on; tables that were reserved before may be out of their reach.
CommandSpace ReserveSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates);

}  // namespace BRIVO
