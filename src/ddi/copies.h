#pragma once

#include "ddi/format.h"

// How the runtime names the two sides of a copy.

namespace ddi {

// In texels. `right`, `bottom` and `back` lie just outside it.
struct Box {
    u32 left, top, front, right, bottom, back;
};

// The image of a subresource in a buffer.
struct Footprint {
    Format format;
    u32 width;  // in texels
    u32 height;
    u32 depth;
    u32 rowPitch;  // in bytes
    u32 slicePitch;
};

// What the offset in a BufferPlacement means.
struct CopyKind {
    enum : u32 { PlacedFootprint = 1, Subresource = 64 };
    u32 kind;
    const Footprint* footprint;
};
static_assert(sizeof(CopyKind) == 16);

struct TileCopyFlags {
    static constexpr u32 ToTiles = 2;
    static constexpr u32 ToBuffer = 4;
};

}  // namespace ddi
