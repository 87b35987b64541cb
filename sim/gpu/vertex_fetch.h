#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Reads the indices and vertices of a draw through the vertex-fetch cache.
void FetchVertices(GpuMemory& memory, const Draw& draw);

}  // namespace sim
