#pragma once

#include <optional>

#include "blt/copy_surface.h"
#include "ddi/tiles.h"

// Copies between the tiles of a texture and a buffer, in which each tile's elements are stored row by row.

namespace BRIVO {

class KernelDispatchPackage;

// What one tile covers, in elements.
struct StandardTileShape {
    u32 width, height, depth;
};
// Returns nothing for elements of 96 bits, and for multisampled ones of 128: they have no standard tile
// shape.
std::optional<StandardTileShape> ComputeStandardTileShape(const CopySurface& texture);

// The layout of one slice of a tile in the buffer. The samples of a texel lie side by side there. If `tiled`
// is a buffer, its tiles are consecutive in both buffers, so the layout spans all of them.
siblings::OwnedLayout BuildFootprintLayout(const CopySurface& tiled, const StandardTileShape& shape);

// `tileCount` tiles that lie side by side in the texture, and one after the other in the buffer.
struct TileRegion {
    u32 column, row, layer;  // of the first tile
    u32 tileCount = 1;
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
