#pragma once

#include "sim/gpu/gpu.h"

// What the stages of a draw hand on. No shader runs: each hands on the primitives that it gets, into every
// stream that is declared.

namespace sim {

bool IsRectangleList(const Draw& draw);

// The primitives of all instances together.
u64 PrimitivesOf(const Draw& draw);

struct OutputStream {
    u32 number;
    u64 primitives;              // those that find room
    std::array<u64, 4> bytes{};  // that they take from the start of each buffer
};
// None while stream output is off. Nobody keeps filled sizes, so each draw finds the buffers empty.
std::vector<OutputStream> StreamOutputOf(const Draw& draw);

}  // namespace sim
