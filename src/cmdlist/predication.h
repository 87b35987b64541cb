#pragma once

#include "gpu/command_buffer.h"
#include "gpu/commands/streamer.h"

namespace BRIVO {

// What follows runs whatever a predicate said before.
inline void EmitPredicationOff(CommandBuffer& buffer) {
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateResult, .value = 1};
    new (buffer) CmdRegisterWrite{.offset = Register::PredicateResult1, .value = 1};
}

}  // namespace BRIVO
