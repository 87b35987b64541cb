#pragma once

#include "gpu/surface_state.h"

namespace BRIVO {

// How the whole of a buffer view is cleared fastest: dwords several at once, and a long buffer as a few
// rectangles.
struct ClearSurfaceLayout {
    u32 laneFormat;     // the GPU's code of what is written
    u32 texelPitch;     // its size
    u32 lanesPerTexel;  // how many elements of the view that is
    u64 texelCount;

    // One behind the other in memory; none where the buffer stays one row.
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
