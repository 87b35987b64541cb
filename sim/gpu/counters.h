#pragma once

#include "sim/gpu/gpu.h"

// What a draw adds to the counters that queries read. Every primitive covers one pixel.

namespace sim {

// Answers the pixels that pass the depth test.
using AddToCounter = std::function<void(u32 counter, u64 more)>;
u64 CountStatistics(const Draw& draw, const AddToCounter& add);

}  // namespace sim
