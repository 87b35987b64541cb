#pragma once

#include "base/types.h"

namespace ddi {

// The size of a tile of a reserved resource.
inline constexpr u32 TileBytes = 0x10000;

// Places in reserved resources, counted in tiles.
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
