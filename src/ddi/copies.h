#pragma once

#include "ddi/format.h"

// How the runtime describes the source and the destination of a copy.

namespace ddi {

// In texels. `right`, `bottom` and `back` are exclusive.
struct Box {
    u32 left, top, front, right, bottom, back;
};

// How the data of a subresource are laid out in a buffer.
struct Footprint {
    Format format;
    u32 width;  // in texels
    u32 height;
    u32 depth;
    u32 rowPitch;  // in bytes
    u32 slicePitch;
};

// What the offset in a BufferPlacement means: where data begin in a buffer, laid out as in `footprint`, or
// the number of a subresource.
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
