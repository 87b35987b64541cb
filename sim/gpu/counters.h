#pragma once

#include "sim/gpu/gpu.h"

// What a draw adds to the counters that queries read. No shader runs: each stage hands on the primitives that
// it gets, into every stream that is declared, and every primitive covers one pixel.

namespace sim {

bool IsRectangleList(const Draw& draw);

// Answers the pixels that pass the depth test.
using AddToCounter = std::function<void(u32 counter, u64 more)>;
u64 CountStatistics(const Draw& draw, const AddToCounter& add);

}  // namespace sim
