#pragma once

#include "sim/gpu/gpu.h"

// What a draw adds to the counters that queries read. Every primitive covers one pixel.

namespace sim {

using AddToCounter = std::function<void(u32 counter, u64 more)>;

// Calls `add` for each counter that the draw changes. Returns the number of pixels that pass the depth test.
u64 CountStatistics(const Draw& draw, const AddToCounter& add);

}  // namespace sim
