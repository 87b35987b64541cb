#pragma once

#include "ddi/tiles.h"
#include "tests/frame/random_application.h"

namespace frame_test {

// A reserved buffer or texture of a few tiles. A queue maps these to tiles of a heap at random, and lists
// copy between the resource and the buffers of `transfers`.
class RandomTiles {
  public:
    RandomTiles(sim::RandomTransfers& transfers, bool isBuffer);

    // Changes mappings at random, after all work that the queue has been given.
    void Remap(const sim::CommandQueue& queue);
    void Copy(const sim::CommandList& list);
    // Call it when the GPU is done. For a texture, it compares only the sums of each tile's texels.
    bool IsHeapAsModel() const;

    // The model: the elements of each tile of the heap, row by row.
    std::vector<u8> heapBytes;

  private:
    static constexpr u32 TileBytes = 0x10000, TileSide = 128, Columns = 2, Tiles = 4, HeapTiles = 3;

    ddi::TileCoordinate CoordinateOf(u32 tile) const;
    void CopyAsRegion(const sim::CommandList& list, u32 tile, ddi::BufferPlacement linear,
                      bool isToTile) const;

    sim::RandomTransfers& transfers_;
    const bool isBuffer_;
    const sim::Resource heap_, reserved_;
    std::array<std::optional<u32>, Tiles> mapping_;
};

}  // namespace frame_test
