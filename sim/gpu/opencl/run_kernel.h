#pragma once

#include "sim/gpu/dispatch_memory.h"

namespace sim::opencl {

// Runs every work-item of a dispatch whose kernel was compiled from source. Throws GpuFault if the commands
// do not match the kernel, and if the kernel accesses memory outside its buffers.
void RunCompiledKernel(const DispatchMemory& found);

}  // namespace sim::opencl
