#pragma once

#include "ddi/tiles.h"

namespace BRIVO {

class CommandList;
class Resource;

// Copies between the tiles of a resource and a buffer, in which each tile takes 64 KiB. `flags` are
// ddi::TileCopyFlags; without a direction nothing is copied. Throws DXGI_ERROR_UNSUPPORTED for a texture
// whose tiles have no standard shape.
void CopyTiles(CommandList& list, Resource& tiled, const ddi::TileCoordinate* start,
               const ddi::TileRegionSize* size, Resource& buffer, u64 offset, u32 flags);

}  // namespace BRIVO
