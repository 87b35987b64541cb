#pragma once

#include "gpu/surface_state.h"

namespace BRIVO {

// The fastest way to clear a whole buffer view: in texels of several dwords and as a few rectangles, if its
// format, address and size allow it.
struct ClearSurfaceLayout {
    GpuFormat laneFormat;  // the format that is written
    u32 texelPitch;        // the bytes of a texel in that format
    u32 lanesPerTexel;     // how many elements of the view a texel covers
    u64 texelCount;

    // The rectangles, one after the other in memory. None if the buffer is cleared in single rows.
    struct Piece {
        u32 width;
        u32 height;
        bool isTiled;  // it consists of whole tiles, which are drawn faster than rows
    };
    u32 pieceCount = 0;
    std::array<Piece, 3> pieces{};
};

// `view` is a typed buffer.
ClearSurfaceLayout ComputeClearSurfaceLayout(const SurfaceStateDescriptor& view);

}  // namespace BRIVO
