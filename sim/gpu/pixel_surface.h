#pragma once

#include <array>

#include "sim/gpu/memory.h"

namespace sim {

// A surface as a 64-byte surface state describes it: where its elements lie, by the same rules by which the
// simulated memory-layout module lays it out.
class PixelSurface {
  public:
    enum class Use { Target, Source };  // they name their mip in different fields
    PixelSurface(const std::array<u32, 16>& state, Use use);

    u32 ElementSize() const { return elementSize_; }
    u32 FormatCode() const { return format_; }
    bool IsLinear() const { return tileHeight_ == 1; }
    u64 AddressOf(u32 x, u32 y, u32 depthSlice = 0) const;

  private:
    u64 base_;
    u32 format_;
    u32 elementSize_;
    u32 tileWidth_;  // in bytes
    u32 tileHeight_;
    u64 pitch_;
    u32 arrayPitch_;  // in rows
    u32 slice_;
    u32 top_;  // first row of the mip
    u32 left_;
};

}  // namespace sim
