#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Enters the protected mode for a session of the video module, or leaves it if `session` is 0.
void SetProtectedSession(CommandList& list, u64 session);

}  // namespace BRIVO
