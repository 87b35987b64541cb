#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Enters the protected mode of the video module's session. 0 leaves it.
void SetProtectedSession(CommandList& list, u64 session);

}  // namespace BRIVO
