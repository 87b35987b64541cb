#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Runs the kernel of a dispatch, if its code is of a sort that runs here. Throws GpuFault.
void RunKernel(GpuMemory& memory, const Dispatch& dispatch);

}  // namespace sim
