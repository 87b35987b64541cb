#include <random>

#include "tests/model_resource.h"
#include "tests/queue/tile_test.h"

namespace tile_test {
namespace {

struct Extent {
    u32 width, height, depth;
};

// A resource, and the tiles of its mips as an application counts them. Packed mips share the last entry.
struct Shape {
    const char* name;
    ddi::ResourceDescription description;
    std::vector<Extent> mips;
    u32 slices = 1;

    bool IsVolume() const { return description.dimension == ddi::ResourceDimension::Texture3D; }
    std::vector<TileCoordinate> Tiles() const {
        std::vector<TileCoordinate> tiles;
        for (u32 slice = 0; slice < slices; ++slice) {
            for (u32 mip = 0; mip < mips.size(); ++mip) {
                const auto [width, height, depth] = mips[mip];
                for (u32 i = 0; i < width * height * depth; ++i) {
                    tiles.push_back({i % width, i / width % height, i / width / height,
                                     slice * description.mipCount + mip});
                }
            }
        }
        return tiles;
    }
};

std::vector<Shape> Shapes() {
    ddi::ResourceDescription array = sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 300, 300);
    array.layout = ddi::TextureLayout::Undefined64K;
    array.mipCount = 9;
    array.depthOrArraySize = 2;
    ddi::ResourceDescription volume = array;
    volume.dimension = ddi::ResourceDimension::Texture3D;
    volume.width = 64;
    volume.height = 96;
    volume.depthOrArraySize = 32;
    volume.mipCount = 2;
    return {{"buffer", sim::DescribeBuffer(20 * TileSize), {{20, 1, 1}}},
            {"array with packed mips", array, {{3, 3, 1}, {2, 2, 1}, {1, 1, 1}, {1, 1, 1}}, 2},
            {"volume", volume, {{2, 3, 2}, {1, 2, 1}}}};
}

// Random regions of a shape, with the numbers of their tiles.
class Regions {
  public:
    struct Region {
        TileCoordinate start;
        TileRegionSize size;
        std::vector<u32> tiles;
    };

    explicit Regions(const Shape& shape) : shape_(shape), tiles_(shape.Tiles()) {}

    u32 Below(std::size_t end) { return static_cast<u32>(random_() % end); }

    Region Any() {
        for (;;) {
            TileRegionSize size{.tileCount = 1 + Below(10)};
            if (Below(2) == 0) {
                size = {0, 1, 1 + Below(3), static_cast<u16>(1 + Below(2)), static_cast<u16>(1 + Below(2))};
                size.tileCount = size.width * size.height * size.depth;
            }
            if (const auto region = At(Below(tiles_.size()), size)) return *region;
        }
    }
    Region Like(const Region& other) {
        for (;;) {
            if (const auto region = At(Below(tiles_.size()), other.size)) return *region;
        }
    }

  private:
    std::optional<Region> At(u32 first, const TileRegionSize& size) const {
        Region region{tiles_[first], size, {}};
        for (u32 i = 0; i < size.tileCount; ++i) {
            const u32 tile = size.isBox ? InBox(region.start, size, i) : first + i;
            if (tile >= tiles_.size()) return std::nullopt;
            region.tiles.push_back(tile);
        }
        return region;
    }
    u32 InBox(TileCoordinate at, const TileRegionSize& size, u32 i) const {
        const u32 layer = i / size.width / size.height;
        at.x += i % size.width;
        at.y += i / size.width % size.height;
        at.z += shape_.IsVolume() ? layer : 0;
        at.subresource += shape_.IsVolume() ? 0 : layer * shape_.description.mipCount;
        const auto isThere = [&](const TileCoordinate& tile) {
            return std::memcmp(&tile, &at, sizeof at) == 0;
        };
        return static_cast<u32>(std::ranges::find_if(tiles_, isThere) - tiles_.begin());
    }

    const Shape& shape_;
    const std::vector<TileCoordinate> tiles_;
    std::mt19937 random_{7};
};

class TileModel : public TileTest {
  protected:
    static constexpr u32 HeapTiles = 64;
    using Table = std::vector<u32>;  // what each tile reads

    void UpdateAtRandom(Regions& regions, const sim::Resource& resource, Table& table,
                        const NumberedHeap& heap) {
        std::vector<TileCoordinate> starts;
        std::vector<TileRegionSize> sizes;
        std::vector<u32> tiles;
        for (u32 left = 1 + regions.Below(3); left != 0; --left) {
            const Regions::Region region = regions.Any();
            starts.push_back(region.start);
            sizes.push_back(region.size);
            tiles.insert(tiles.end(), region.tiles.begin(), region.tiles.end());
        }
        constexpr u32 Flags[] = {0, 0, TileRangeFlags::Null, TileRangeFlags::Skip,
                                 TileRangeFlags::ReuseSingleTile};
        std::vector<Range> ranges;
        for (u32 done = 0; done < tiles.size(); done += ranges.back().count) {
            const u32 count = 1 + regions.Below(tiles.size() - done), flags = Flags[regions.Below(5)];
            const u32 first = regions.Below(HeapTiles - count + 1);
            ranges.push_back({flags, first, count});
            for (u32 i = 0; i < count && flags != TileRangeFlags::Skip; ++i)
                table[tiles[done + i]] = flags == TileRangeFlags::Null ? 0 : 1 + first + (flags == 0 ? i : 0);
        }
        Update(resource, starts, sizes, &heap, ranges);
    }

    // Finds where each tile lies, by mapping all of them to the heap's tiles in order.
    std::vector<u64> PlacesOfTiles(const Shape& shape, const NumberedHeap& heap) {
        const sim::Resource resource = Reserve(shape.description);
        sim::MapTiles(app->queue, resource, heap);
        const std::vector<u32> numbers = NumbersIn(resource, resource.AllocationInfo().size / TileSize);
        std::vector<u64> places;
        for (u32 tile = 0; tile < shape.Tiles().size(); ++tile) {
            EXPECT_EQ(std::ranges::count(numbers, tile + 1), 1) << "tile " << tile;
            places.push_back(static_cast<u64>(std::ranges::find(numbers, tile + 1) - numbers.begin()) *
                             TileSize);
        }
        return places;
    }

    void Compare(const Shape& shape) {
        const NumberedHeap heap(app->device, HeapTiles);
        const std::vector<u64> places = PlacesOfTiles(shape, heap);
        const sim::Resource resources[] = {Reserve(shape.description), Reserve(shape.description)};
        Table tables[] = {Table(places.size()), Table(places.size())};
        Regions regions(shape);
        for (int step = 0; step < 150 && !HasFailure(); ++step) {
            const u32 to = regions.Below(2), from = regions.Below(3) == 0 ? 1 - to : to;
            if (regions.Below(2) == 0) {
                UpdateAtRandom(regions, resources[to], tables[to], heap);
            } else {
                const Regions::Region target = regions.Any(), source = regions.Like(target);
                const Table before = tables[from];
                for (u32 i = 0; i < target.tiles.size(); ++i)
                    tables[to][target.tiles[i]] = before[source.tiles[i]];
                Copy(resources[to], target.start, resources[from], source.start, target.size);
            }
            for (const u32 i : {0, 1}) {
                Table found;
                for (const u64 place : places) found.push_back(Load<u32>(resources[i].GpuAddress() + place));
                EXPECT_EQ(found, tables[i]) << "step " << step;
            }
        }
    }
};

TEST_F(TileModel, AgreesWithRandomUpdatesAndCopies) {
    for (const Mode& mode : Modes()) {
        StartOn(mode.frontEnd);
        for (const Shape& shape : Shapes()) {
            SCOPED_TRACE(testing::Message() << shape.name << ", " << mode.name);
            Compare(shape);
        }
    }
}

}  // namespace
}  // namespace tile_test
