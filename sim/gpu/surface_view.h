#pragma once

#include <optional>

#include "sim/gpu/element_format.h"
#include "sim/gpu/pixel_surface.h"

namespace sim {

// A buffer or a texture as a kernel sees it. A read outside its bounds returns 0, and a store there is
// dropped. Using a buffer as a texture, or the other way round, throws GpuFault.
class SurfaceView {
  public:
    SurfaceView(GpuMemory& memory, const std::array<u32, 16>& state);
    // A buffer without a surface state.
    SurfaceView(GpuMemory& memory, u64 address, u64 size) : memory_(memory), address_(address), size_(size) {}

    // For a buffer. Offsets are in bytes.
    u64 Address() const { return address_; }
    u64 Size() const;
    u32 LoadDword(u64 offset) const;
    void StoreDword(u64 offset, u32 value) const;

    // For a texture: the first mip and slice that the view shows. A null view has no format.
    const ElementFormat* Format() const;
    u32 TexelsWide() const { return width_; }
    u32 TexelsHigh() const { return height_; }
    Channels LoadTexel(u32 x, u32 y) const;
    void StoreTexel(u32 x, u32 y, const Channels& channels) const;

  private:
    bool HasTexel(u32 x, u32 y) const { return Format() != nullptr && x < width_ && y < height_; }

    GpuMemory& memory_;
    u64 address_ = 0;  // of a buffer
    u64 size_ = 0;
    std::optional<PixelSurface> texture_;
    std::optional<ElementBytes> clearValue_;  // of a fast-cleared mip
    const ElementFormat* format_ = nullptr;
    u32 width_ = 0;
    u32 height_ = 0;
    std::array<u32, 4> selects_{};  // the source of each channel, as coded in the surface state
};

}  // namespace sim
