#pragma once

#include "sim/gpu/gpu.h"

// The primitives that a draw rasterizes and writes to stream output. No shader runs, so each stage outputs
// the primitives that it gets, and every declared stream gets all of them.

namespace sim {

bool IsRectangleList(const Draw& draw);

// The primitives of all instances together.
u64 PrimitivesOf(const Draw& draw);

struct OutputStream {
    u32 number;
    u64 primitives;              // those that fit into the buffers
    std::array<u64, 4> bytes{};  // that these primitives fill in each buffer
};
// Empty while stream output is off. Filled sizes are not tracked, so each draw writes from the start of the
// buffers.
std::vector<OutputStream> StreamOutputOf(const Draw& draw);

}  // namespace sim
