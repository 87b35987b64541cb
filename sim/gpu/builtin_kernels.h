#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Carries out draws. Lists of rectangles are the driver's own clears, copies and resolves, and change real
// bytes. An application's draw only accesses its memory (application_draws.h).
class BuiltinKernels {
  public:
    explicit BuiltinKernels(GpuMemory& memory) : memory_(memory) {}
    void operator()(const Draw& draw);

  private:
    GpuMemory& memory_;
};

}  // namespace sim
