#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Runs the kernel of a dispatch, if its code is of a kind that the simulator can run. Throws GpuFault.
void RunKernel(GpuMemory& memory, const Dispatch& dispatch);

}  // namespace sim
