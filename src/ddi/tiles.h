#pragma once

#include "base/types.h"

namespace ddi {

// Places in reserved resources, counted in tiles of 64 KiB.
struct TileCoordinate {
    u32 x;
    u32 y;
    u32 z;
    u32 subresource;
};

struct TileRegionSize {
    u32 tileCount;
    u32 isBox;  // else the tiles follow one another, through all subresources
    u32 width;
    u16 height;
    u16 depth;
};

struct TileRangeFlags {
    static constexpr u32 Null = 1;
    static constexpr u32 Skip = 2;
    static constexpr u32 ReuseSingleTile = 4;
};

}  // namespace ddi
