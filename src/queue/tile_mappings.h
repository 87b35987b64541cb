#pragma once

#include "cmdlist/entry.h"
#include "ddi/tiles.h"
#include "queue/command_queue.h"

// The queue's entries that map the tiles of reserved resources to memory. The memory-layout module knows
// where the tiles lie, refuses tiles that do not exist, and calls back with the changes of page tables.

namespace BRIVO {

class Heap;
class Resource;

void UpdateTileMappings(CommandQueue& queue, Resource& resource, u32 regionCount,
                        const ddi::TileCoordinate* starts, const ddi::TileRegionSize* sizes,
                        OrNull<Heap> heap, u32 rangeCount, const u32* rangeFlags, const u32* rangeOffsets,
                        const u32* rangeTileCounts, u32 flags);
void CopyTileMappings(CommandQueue& queue, Resource& destination, const ddi::TileCoordinate* start,
                      Resource& source, const ddi::TileCoordinate* sourceStart,
                      const ddi::TileRegionSize* size, u32 flags);

}  // namespace BRIVO
