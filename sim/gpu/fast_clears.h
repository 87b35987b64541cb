#pragma once

#include "sim/gpu/rectangle_draw.h"

// The mark that an auxiliary surface holds for a mip and slice.
//
// A fast clear writes no pixels, it only marks the mip as cleared. Surface states that name the auxiliary
// surface then read the clear value, and before a draw through them the mip is filled with it. Accesses
// without the auxiliary surface still find the old pixels.
//
// The first write with lossless compression changes every byte of the mip and marks it as compressed. After
// that, only surface states with lossless compression read the right pixels, until a full resolve. Their
// format must support the compression, and have channels of the same size as those that were written.
//
// If the memory was used for something else before, there may be anything in place of a mark. A clear, a
// resolve or a draw of the whole mip replaces it; any other use is a GpuFault.

namespace sim {

class FastClearMark {
  public:
    // The pitch of the auxiliary surface is in bytes, its array pitch in rows.
    FastClearMark(class GpuMemory& memory, u64 auxiliary, u64 pitch, u32 arrayPitch,
                  const PixelSurface& surface);
    // Returns nothing if the surface state names no auxiliary surface.
    static std::optional<FastClearMark> Of(class GpuMemory& memory, const std::array<u32, 16>& state,
                                           const PixelSurface& surface);

    // The mark holds the width that was cleared, because resolves may extend past it, to the end of a block.
    u32 ClearedWidth() const;  // 0 if the mip is not fast-cleared
    bool IsSet() const { return ClearedWidth() != 0; }
    void Set(bool isCleared) const;
    u64 Address() const { return address_; }

    bool IsCompressed() const;
    void SetCompressed(bool isCompressed) const;

    // Called before each use of the mip. Throws GpuFault if the mark is not valid, unless the use replaces
    // the whole mip.
    void Validate(bool isReplaced) const;

  private:
    class GpuMemory& memory_;
    u64 address_;
    u32 width_;
    u32 channelBits_ = 0;  // of the surface's format; 0 without lossless compression
};

// Fills the part of the rectangle that lies inside the surface, in all samples.
void Fill(class GpuMemory& memory, const PixelSurface& surface, const DrawnRectangle& rectangle,
          const ElementBytes& element);
DrawnRectangle AllOf(const PixelSurface& surface);
bool Covers(const DrawnRectangle& rectangle, const PixelSurface& surface);

// Returns the surface with the compression that its mip has now. A surface state without lossless compression
// sees the bytes as they are.
PixelSurface ThroughCompression(class GpuMemory& memory, const std::array<u32, 16>& state,
                                const PixelSurface& surface);
// The value that all elements have when read through this state, if the mip is fast-cleared. Otherwise none:
// then they are read from memory.
std::optional<ElementBytes> FastClearedElement(class GpuMemory& memory, const std::array<u32, 16>& state,
                                               const PixelSurface& surface);
// Called before a draw through this state, with the rectangles that it covers if they are known. Fills the
// target if it is fast-cleared, and compresses it if the state has lossless compression.
void PrepareTarget(class GpuMemory& memory, const std::array<u32, 16>& state,
                   const std::vector<DrawnRectangle>& rectangles = {});

// Carries out a draw whose pixel shader is set to a fast clear or its resolve. Returns false for any other
// draw.
bool RunFastClearOrResolve(const RectangleDraw& draw);

}  // namespace sim
