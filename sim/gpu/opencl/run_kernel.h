#pragma once

#include "sim/gpu/dispatch_memory.h"

namespace sim::opencl {

// Runs every work-item of a dispatch whose kernel was compiled from source.
// Throws GpuFault when commands and kernel disagree, and when the kernel leaves the buffers bound to it.
void RunCompiledKernel(const DispatchMemory& found);

}  // namespace sim::opencl
