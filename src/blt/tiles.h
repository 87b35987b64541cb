#pragma once

#include <optional>

#include "blt/copy_surface.h"

// Copies between the tiles of a texture and a buffer, in which each tile's elements stand row by row.

namespace BRIVO {

class KernelDispatchPackage;

inline constexpr u32 TileSize = 0x10000;

// What one tile covers, in elements.
struct StandardTileShape {
    u32 width, height, depth;
};
// None for elements of 96 bits, and for multisampled ones of 128.
std::optional<StandardTileShape> ComputeStandardTileShape(const CopySurface& texture);

// The layout of one slice of a tile in the buffer. The samples of a texel stand side by side there. The
// tiles of a tiled buffer follow each other on both sides: its footprint spans all of them.
siblings::OwnedLayout BuildFootprintLayout(const CopySurface& tiled, const StandardTileShape& shape);

// Tiles that stand side by side in the texture, and follow one another in the buffer.
struct TileRegion {
    u32 column, row, layer;  // of the first
    u32 stripCount = 1;
};

struct CopyTilesKernelParams {
    const CopySurface& texture;
    StandardTileShape shape;
    TileRegion region;
    const Resource& buffer;
    u64 offset;
    const SkmResourceInfo& footprint;
    CopyRole roleOfTexture;
};
void BuildCopyTilesKernelArgs(const CopyTilesKernelParams& copy, KernelDispatchPackage& package);

}  // namespace BRIVO
