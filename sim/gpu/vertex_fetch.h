#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Reads the indices of a draw and all bytes of the vertices that they name, through the vertex-fetch cache.
void FetchVertices(GpuMemory& memory, const Draw& draw);

}  // namespace sim
