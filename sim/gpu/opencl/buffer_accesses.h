#pragma once

#include <cstdlib>
#include <memory>

#include "sim/gpu/memory.h"
#include "sim/gpu/opencl/launch.h"

namespace sim::opencl {

// What a kernel does to a buffer. It works on the host's memory itself, and notes the dwords that it touches;
// the data-port cache hears of them when all groups have run.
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
