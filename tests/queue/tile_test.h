#pragma once

#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace tile_test {

using ddi::TileCoordinate;
using ddi::TileRangeFlags;
using ddi::TileRegionSize;

inline constexpr u64 TileSize = 0x10000;

struct Mode {
    const char* name;
    sim::FrontEnd frontEnd;
};

// The ways in which changes of page tables reach the GPU.
inline std::vector<Mode> Modes() {
    using enum sim::Switch;
    const auto inBatches = [] { return sim::FrontEnd().With(TileUpdatesInBatches); };
    return {{"fenced", {}},
            {"in the internal batch", inBatches().With(TileUpdatesThroughTable)},
            {"both", inBatches().With(TileUpdatesThroughTable).With(FenceOnTileUpdate)},
            {"direct", inBatches()}};
}

struct Range {
    u32 flags;
    u32 heapTile;
    u32 count;
};

// A heap whose tiles begin with their own numbers, counted from 1. An unmapped tile reads 0.
class NumberedHeap : public sim::Resource {
  public:
    NumberedHeap(const sim::Device& device, u32 tiles)
        : Resource(device, sim::DescribeBuffer(tiles * TileSize), sim::UploadMemory) {
        if (Result() != S_OK) return;
        for (u32 i = 0; i < tiles; ++i)
            device.GetRuntime().kernel.Store<u32>(GpuAddress() + i * TileSize, i + 1);
    }
};

class TileTest : public sim::ApplicationTest {
  protected:
    sim::Resource Reserve(const ddi::ResourceDescription& description) const {
        return sim::Resource(app->device, description, sim::Resource::Reserved{});
    }
    sim::Resource ReserveBuffer(u32 tiles) const { return Reserve(sim::DescribeBuffer(tiles * TileSize)); }

    void Update(const sim::Resource& resource, const std::vector<TileCoordinate>& starts,
                const std::vector<TileRegionSize>& sizes, const sim::Resource* heap,
                const std::vector<Range>& ranges) const {
        std::vector<u32> flags, offsets, counts;
        for (const Range& range : ranges) {
            flags.push_back(range.flags);
            offsets.push_back(range.heapTile);
            counts.push_back(range.count);
        }
        app->queue.Call(slot::UpdateTileMappings, resource.Handle(), static_cast<u32>(starts.size()),
                        starts.data(), sizes.data(), heap != nullptr ? heap->Heap() : nullptr,
                        static_cast<u32>(ranges.size()), flags.data(), offsets.data(), counts.data(), 0);
    }
    void MapTile(const sim::Resource& buffer, u32 tile, const sim::Resource& heap, u32 heapTile) const {
        Update(buffer, {{tile}}, {{1}}, &heap, {{0, heapTile, 1}});
    }
    void UnmapTile(const sim::Resource& buffer, u32 tile) const {
        Update(buffer, {{tile}}, {{1}}, nullptr, {{TileRangeFlags::Null, 0, 1}});
    }
    void Copy(const sim::Resource& to, TileCoordinate start, const sim::Resource& from,
              TileCoordinate sourceStart, TileRegionSize size) const {
        app->queue.Call(slot::CopyTileMappings, to.Handle(), &start, from.Handle(), &sourceStart, &size, 0);
    }

    // The first words of the first `count` tiles.
    std::vector<u32> NumbersIn(const sim::Resource& resource, u64 count) {
        std::vector<u32> numbers;
        for (u64 i = 0; i < count; ++i) numbers.push_back(Load<u32>(resource.GpuAddress() + i * TileSize));
        return numbers;
    }
};

}  // namespace tile_test
