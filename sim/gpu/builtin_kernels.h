#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Carries out the driver's own kernels that draw rectangles, by the number in their code: clears and copies
// move real bytes.
class BuiltinKernels {
  public:
    explicit BuiltinKernels(GpuMemory& memory) : memory_(memory) {}
    void operator()(const Draw& draw);

  private:
    GpuMemory& memory_;
};

}  // namespace sim
