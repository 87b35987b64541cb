#pragma once

#include "sim/gpu/rectangle_draw.h"

// What the auxiliary surface says of a mip and slice. A fast clear writes no pixel, but marks it there.
// Through a surface state that names that surface, a marked one reads as the state's clear value, and is
// filled with it before it is drawn to. Everybody else sees the old pixels. The first write through lossless
// compression turns over every byte of the mip and marks it as compressed. Only surface states that have that
// compression too, and the full resolve, read the pixels again. Their format needs channels as large as those
// that were written, and not every format has that compression.
//
// Where memory was used for something else, anything may lie in place of a mark. A clear, a resolve or a draw
// of the whole mip replaces it; any other use is a GpuFault.

namespace sim {

class FastClearMark {
  public:
    // The pitch of the auxiliary surface is in bytes, its array pitch in rows.
    FastClearMark(class GpuMemory& memory, u64 auxiliary, u64 pitch, u32 arrayPitch,
                  const PixelSurface& surface);
    // None without an auxiliary surface.
    static std::optional<FastClearMark> Of(class GpuMemory& memory, const std::array<u32, 16>& state,
                                           const PixelSurface& surface);

    // It keeps the width of what was cleared: resolves may reach beyond that, to the end of a block.
    u32 ClearedWidth() const;  // 0 where nothing is marked
    bool IsSet() const { return ClearedWidth() != 0; }
    void Set(bool isCleared) const;
    u64 Address() const { return address_; }

    bool IsCompressed() const;
    void SetCompressed(bool isCompressed) const;

    // Goes in front of each use, which may replace all of the mip or not.
    void Validate(bool isReplaced) const;

  private:
    class GpuMemory& memory_;
    u64 address_;
    u32 width_;
    u32 channelBits_ = 0;  // of the format that goes through lossless compression
};

// All samples of what lies of the rectangle in the surface.
void Fill(class GpuMemory& memory, const PixelSurface& surface, const DrawnRectangle& rectangle,
          const ElementBytes& element);
DrawnRectangle AllOf(const PixelSurface& surface);
bool Covers(const DrawnRectangle& rectangle, const PixelSurface& surface);

// The surface as this state of it finds it.
PixelSurface ThroughCompression(class GpuMemory& memory, const std::array<u32, 16>& state,
                                const PixelSurface& surface);
// What all elements read as through this state; none where they are read from memory.
std::optional<ElementBytes> FastClearedElement(class GpuMemory& memory, const std::array<u32, 16>& state,
                                               const PixelSurface& surface);
// Before these rectangles, or any pixels, are drawn through this state: fills the target where it is
// fast-cleared, and compresses it.
void PrepareTarget(class GpuMemory& memory, const std::array<u32, 16>& state,
                   const std::vector<DrawnRectangle>& rectangles = {});

// A draw whose pixel shader is set to a fast clear or to its resolve. False for any other.
bool RunFastClearOrResolve(const RectangleDraw& draw);

}  // namespace sim
