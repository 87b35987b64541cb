#pragma once

#include "sim/gpu/fast_clears.h"

namespace sim {

// What the hierarchy of a depth buffer knows of one mip and slice. Only work on the depth buffer keeps the
// two in step: the hierarchy grows stale when something else writes the depths, a copy for example.
class DepthHierarchy {
  public:
    DepthHierarchy(GpuMemory& memory, const FastClearMark& mark, const PixelSurface& depth);

    // It knows the depths that are there now.
    void Learn() const;
    bool IsFresh() const;
    // Throws GpuFault where it is stale, with the name of who trusts it.
    void ExpectFresh(const char* user) const;

  private:
    u64 SumOfDepths() const;

    GpuMemory& memory_;
    u64 address_;  // of the sum over the depths that it knows, behind the mark of fast clears
    const PixelSurface& depth_;
};

}  // namespace sim
