#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// A binding table, and room for as many surface states in its reach. Commands of the selected buffer find
// both from here on; tables that were reserved before may be out of their reach.
CommandSpace ReserveSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates);

}  // namespace BRIVO
