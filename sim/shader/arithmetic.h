#pragma once

#include "sim/shader/instruction_set.h"

namespace sim::shader {

// An instruction that computes each component of its result from the same component of its sources.
struct Arithmetic {
    enum Sources { Floats, Integers };  // decides what negating a source means

    u32 opcode;
    u32 sourceCount;
    Sources sources;
    u32 (*compute)(u32 a, u32 b, u32 c);

    // Null for other instructions.
    static const Arithmetic* Find(Op opcode);
};

}  // namespace sim::shader
