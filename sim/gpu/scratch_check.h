#pragma once

#include <map>

#include "sim/gpu/memory.h"

namespace sim {

// Kernels and the scratch memory of their threads share an address window. This finds scratch memory that
// overlaps a kernel.
class ScratchCheck {
  public:
    explicit ScratchCheck(GpuMemory& memory) : memory_(memory) {}

    // Notes the address of a kernel that runs.
    void AddKernel(u64 kernel);
    // Throws GpuFault if the memory is not live, or holds a kernel that has run.
    void CheckScratch(u64 start, u64 size);

  private:
    GpuMemory& memory_;
    std::map<u64, u64> kernels_;  // by address; their first 8 bytes show whether they are still there
};

}  // namespace sim
