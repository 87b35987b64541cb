#pragma once

#include <map>

#include "sim/gpu/memory.h"

namespace sim {

// Kernels and what their threads spill lie in one window of addresses. Here it shows when one lies in the
// other.
class ProgramPlaces {
  public:
    explicit ProgramPlaces(GpuMemory& memory) : memory_(memory) {}

    void Run(u64 kernel);
    // Throws GpuFault where the memory is not live, or holds a kernel that has run.
    void Spill(u64 start, u64 size);

  private:
    GpuMemory& memory_;
    std::map<u64, u64> kernels_;  // by address, with their first bytes: those may have gone since
};

}  // namespace sim
