#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// An application's draw runs no shader and leaves every byte as it is, but through the caches it does all
// that a real one would: it reads the texture that its pixel shader names, tests and writes its depth buffer,
// and writes its targets and its stream output. Of a view, that is the first slice.
void TouchMemoryOf(GpuMemory& memory, const Draw& draw);

}  // namespace sim
