#pragma once

#include "sim/gpu/dispatch_memory.h"

namespace sim::shader {

// Runs all threads of all groups of a dispatch whose code is a `TokenKernel`. Groups and threads go from the
// last to the first, each thread alone up to the next barrier, so a kernel that relies on an order or lacks a
// barrier gives wrong results. Throws GpuFault.
void RunTokenKernel(const DispatchMemory& dispatch);

}  // namespace sim::shader
