#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Reads the indices of a draw and the vertices that they name, whole ones, through the cache for them.
void FetchVertices(GpuMemory& memory, const Draw& draw);

}  // namespace sim
