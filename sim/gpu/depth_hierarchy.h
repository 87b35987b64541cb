#pragma once

#include "sim/gpu/fast_clears.h"

namespace sim {

// Tracks whether the hierarchical depth of one mip and slice matches the depths. Work on the depth buffer
// updates both. If anything else writes the depths, for example a copy, the hierarchy becomes stale.
class DepthHierarchy {
  public:
    DepthHierarchy(GpuMemory& memory, const FastClearMark& mark, const PixelSurface& depth);

    // Marks the hierarchy as matching the current depths.
    void Update() const;
    bool IsValid() const;
    // Throws a GpuFault that names `user` if the hierarchy is stale.
    void ExpectValid(const char* user) const;

  private:
    u64 SumOfDepths() const;

    GpuMemory& memory_;
    // Where Update stores the checksum of the depths: after the mark of fast clears.
    u64 address_;
    const PixelSurface& depth_;
};

}  // namespace sim
