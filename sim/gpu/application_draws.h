#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Makes the memory accesses of an application's draw. It runs no shader and changes no pixel, but goes
// through the caches like a real draw: it reads the texture that its pixel shader names, tests and writes its
// depth buffer, and writes its targets and its stream output. Of each view, only the first slice is accessed.
void TouchMemoryOf(GpuMemory& memory, const Draw& draw);

}  // namespace sim
