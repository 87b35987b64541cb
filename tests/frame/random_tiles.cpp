#include "tests/frame/random_tiles.h"

#include "sim/slots.h"

namespace frame_test {

namespace {

constexpr ddi::Format TexelFormat = ddi::Format::R32_UINT;

ddi::ResourceDescription DescribeTiledTexture(u32 side) {
    ddi::ResourceDescription description = sim::DescribeTexture(TexelFormat, side, side);
    description.layout = ddi::TextureLayout::Undefined64K;
    return description;
}

}  // namespace

RandomTiles::RandomTiles(sim::RandomTransfers& transfers, bool isBuffer)
    : transfers_(transfers),
      isBuffer_(isBuffer),
      heap_(transfers.app.device, sim::DescribeBuffer(HeapTiles * TileBytes)),
      reserved_(transfers.app.device,
                isBuffer ? sim::DescribeBuffer(Tiles * TileBytes) : DescribeTiledTexture(Columns * TileSide),
                sim::Resource::Reserved{}) {
    // A tile of equal bytes reads the same in every layout.
    for (u8 tile = 0; tile < HeapTiles; ++tile) heapBytes.insert(heapBytes.end(), TileBytes, tile + 1);
    transfers.app.runtime.kernel.Write(heap_.GpuAddress(), heapBytes.data(), heapBytes.size());
}

ddi::TileCoordinate RandomTiles::CoordinateOf(u32 tile) const {
    return isBuffer_ ? ddi::TileCoordinate{tile} : ddi::TileCoordinate{tile % Columns, tile / Columns};
}

void RandomTiles::Remap(const sim::CommandQueue& queue) {
    const u32 count = 1 + transfers_.Below(HeapTiles), first = transfers_.Below(Tiles - count + 1);
    const ddi::TileCoordinate start = CoordinateOf(first);
    const ddi::TileRegionSize size{count};
    if (transfers_.Below(4) == 0) {
        const u32 source = transfers_.Below(Tiles - count + 1);
        const ddi::TileCoordinate sourceStart = CoordinateOf(source);
        queue.Call(slot::CopyTileMappings, reserved_.Handle(), &start, reserved_.Handle(), &sourceStart,
                   &size, 0);
        std::copy_n(decltype(mapping_)(mapping_).begin() + source, count, mapping_.begin() + first);
        return;
    }
    const bool unmaps = transfers_.Below(5) == 0;
    const u32 flags = unmaps ? ddi::TileRangeFlags::Null : 0,
              heapTile = transfers_.Below(HeapTiles - count + 1);
    queue.Call(slot::UpdateTileMappings, reserved_.Handle(), 1, &start, &size,
               unmaps ? nullptr : heap_.Heap(), 1, &flags, &heapTile, &count, 0);
    for (u32 i = 0; i < count; ++i) mapping_[first + i] = unmaps ? std::nullopt : std::optional(heapTile + i);
}

void RandomTiles::Copy(const sim::CommandList& list) {
    constexpr u32 Placement = 512;
    sim::ModelResource& buffer = transfers_.OneOf(transfers_.buffers);
    const u32 offset = Placement * transfers_.Below((buffer[0].width - TileBytes) / Placement);
    const u32 tile = transfers_.Below(Tiles);
    const bool isToTile = transfers_.Below(2) == 0;
    if (transfers_.Below(2) == 0) {
        CopyAsRegion(list, tile, {buffer.Handle(), offset}, isToTile);
    } else {
        const ddi::TileCoordinate start = CoordinateOf(tile);
        const ddi::TileRegionSize one{1};
        list.Call(slot::CopyTiles, reserved_.Handle(), &start, &one, buffer.Handle(), offset,
                  isToTile ? ddi::TileCopyFlags::ToTiles : ddi::TileCopyFlags::ToBuffer);
    }

    // A tile that is not mapped reads as 0, whatever was written to it.
    std::vector<u8> nothing(TileBytes);
    u8 *inTile = mapping_[tile] ? &heapBytes[*mapping_[tile] * TileBytes] : nothing.data(),
       *inBuffer = buffer[0].At(offset);
    std::memcpy(isToTile ? inTile : inBuffer, isToTile ? inBuffer : inTile, TileBytes);
}

bool RandomTiles::IsHeapAsModel() const {
    const std::vector<u32> found = sim::ReadDwords(transfers_.app.device, heap_);
    if (isBuffer_) return std::memcmp(found.data(), heapBytes.data(), heapBytes.size()) == 0;
    std::array<u64, HeapTiles> differences{};  // between the sum of each tile's texels and that of the model
    for (u32 i = 0; i < found.size(); ++i)
        differences[i * sizeof(u32) / TileBytes] +=
            u64{found[i]} - base::Load<u32>(heapBytes.data(), i * sizeof(u32));
    return differences == decltype(differences){};
}

void RandomTiles::CopyAsRegion(const sim::CommandList& list, u32 tile, ddi::BufferPlacement linear,
                               bool isToTile) const {
    const ddi::BufferPlacement tiled{reserved_.Handle(), isBuffer_ ? tile * TileBytes : 0};
    if (isBuffer_)
        return list.Call(slot::CopyBufferRegion, isToTile ? tiled : linear, isToTile ? linear : tiled,
                         TileBytes);

    const ddi::Footprint footprint{TexelFormat, TileSide, TileSide, 1, TileBytes / TileSide, TileBytes};
    const ddi::CopyKind rows{ddi::CopyKind::PlacedFootprint, &footprint}, texture{ddi::CopyKind::Subresource};
    const u32 x = CoordinateOf(tile).x * TileSide, y = CoordinateOf(tile).y * TileSide;
    if (isToTile) return list.Call(slot::CopyTextureRegion, &tiled, texture, x, y, 0, &linear, rows, nullptr);
    const ddi::Box box{x, y, 0, x + TileSide, y + TileSide, 1};
    list.Call(slot::CopyTextureRegion, &linear, rows, 0, 0, 0, &tiled, texture, &box);
}

}  // namespace frame_test
