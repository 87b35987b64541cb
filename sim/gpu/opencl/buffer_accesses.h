#pragma once

#include <cstdlib>
#include <memory>

#include "sim/gpu/memory.h"
#include "sim/gpu/opencl/launch.h"

namespace sim::opencl {

// The accesses of a kernel to a buffer. The kernel works directly on the host's memory and notes the dwords
// that it accesses. When all groups have run, PassOn reports them to the data-port cache.
class BufferAccesses {
  public:
    BufferAccesses(u64 gpuAddress, HostRange memory);

    // A byte for each dword, with the bits of KernelFault::Read and KernelFault::Write.
    u8* Notes() const { return notes_.get(); }
    void PassOn(GpuMemory& cache) const;

  private:
    struct Free {
        void operator()(u8* bytes) const { std::free(bytes); }
    };

    u64 gpuAddress_;
    HostRange memory_;
    std::unique_ptr<u8, Free> notes_;
};

}  // namespace sim::opencl
