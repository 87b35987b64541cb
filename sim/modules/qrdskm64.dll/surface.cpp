#include "surface.h"

#include <algorithm>
#include <bit>

#include "base/bytes.h"

namespace layout {

namespace {

using base::AlignUp;
using siblings::SkmFlags0;
using siblings::SkmFlags1;

constexpr std::array<Tile, TileMode::Count> Tiles{{{64, 1, 1},
                                                   {512, 8, 1},
                                                   {128, 32, 1},
                                                   {64, 64, 1},
                                                   {256, 256, 1},
                                                   {512, 128, 1},
                                                   {512, 128, 1},
                                                   {1024, 64, 1},
                                                   {1024, 64, 1},
                                                   {64, 32, 32},
                                                   {64, 32, 32},
                                                   {128, 32, 16},
                                                   {256, 16, 16},
                                                   {256, 16, 16}}};

constexpr u32 TailStep = 4;  // elements between mips that share the first row of the tail

constexpr u32 DivideUp(u32 value, u32 divisor) {
    return (value + divisor - 1) / divisor;
}

constexpr u32 MipOf(u32 extent, u32 mip) {
    return std::max(extent >> mip, 1u);
}

bool HoldsSeveralTexelsPerElement(const SkmResourceInfo& record) {
    if ((record.flags0 & SkmFlags0::HierarchicalDepth) != 0) return true;
    return (record.flags0 & SkmFlags0::Compression) != 0 && (record.flags1 & SkmFlags1::AuxInside) == 0 &&
           record.sampleCount <= 1;
}

bool IsControlSurface(const SkmResourceInfo& record) {
    return (record.flags0 & SkmFlags0::Compression) != 0 && (record.flags1 & SkmFlags1::AuxInside) == 0;
}

Extent SamplesSideBySide(const SkmResourceInfo& record, bool has64KTiles) {
    if (IsControlSurface(record) || (!has64KTiles && (record.flags0 & SkmFlags0::DepthOrStencil) == 0))
        return {1, 1, 1};
    switch (record.sampleCount) {
        case 2:
            return {2, 1, 1};
        case 4:
            return {2, 2, 1};
        case 8:
            return {4, 2, 1};
        case 16:
            return {4, 4, 1};
        default:
            return {1, 1, 1};
    }
}

}  // namespace

const Tile& TileOf(i32 mode) {
    return Tiles[static_cast<std::size_t>(mode)];
}

Surface::Surface(const SkmResourceInfo& record)
    : record_(record), format_(FormatOf(record.format)), tile_(TileOf(record.tileMode)) {}

Extent Surface::Texels(u32 mip) const {
    return {MipOf(static_cast<u32>(record_.width), mip), MipOf(record_.height, mip),
            IsVolume() ? MipOf(record_.depth, mip) : 1};
}

Extent Surface::Samples(u32 mip) const {
    const Extent texels = Texels(mip);
    const Extent samples = SamplesSideBySide(record_, Has64KTiles());
    return {texels.width * samples.width, texels.height * samples.height, texels.depth};
}

Extent Surface::Elements(u32 mip) const {
    const Extent samples = Samples(mip);
    if (HoldsSeveralTexelsPerElement(record_)) {
        return {DivideUp(samples.width, 8), DivideUp(samples.height, 4), samples.depth};
    }
    return {DivideUp(samples.width, format_.blockWidth), DivideUp(samples.height, format_.blockHeight),
            samples.depth};
}

Extent Surface::Tiles(u32 mip) const {
    if (mip >= MipTailStart()) return {1, 1, 1};
    const Extent elements = Elements(mip);
    return {DivideUp(elements.width * format_.bits / 8, tile_.width), DivideUp(elements.height, tile_.height),
            DivideUp(elements.depth, tile_.depth)};
}

u32 Surface::ColumnsOf(u32 mip) const {
    return AlignUp(Elements(mip).width, record_.horizontalAlignment / format_.blockWidth);
}

u32 Surface::RowsOf(u32 mip) const {
    const u32 alignment = Has64KTiles() ? tile_.height : record_.verticalAlignment / format_.blockHeight;
    return AlignUp(Elements(mip).height, alignment);
}

// Where a mip begins depends on the sizes of all mips before it.
Surface::Corner Surface::CornerOf(u32 mip) const {
    Corner corner{};
    for (u32 before = 0; before < std::min(mip, MipTailStart()); ++before) {
        const bool isBeside = before == 1 || IsOneDimensional();
        if (isBeside && !Has64KTiles()) {
            corner.left += ColumnsOf(before);
        } else {
            corner.top += RowsOf(before);
        }
    }
    return corner;
}

u64 Surface::Pitch() const {
    if (IsRow()) return 0;
    const Tile& widest = format_.planar && Has64KTiles() ? TileOf(record_.tileMode + 1) : tile_;
    u64 elements = 0;
    for (u32 mip = 0; mip <= record_.highestMip; ++mip)
        elements = std::max<u64>(elements, CornerOf(mip).left + Elements(mip).width);
    return AlignUp(elements * format_.bits / 8, widest.width);
}

u32 Surface::MipTailStart() const {
    const u32 end = record_.highestMip + 1;
    if (!Has64KTiles() || format_.planar) return end;
    for (u32 mip = 0; mip < end; ++mip) {
        const Extent elements = Elements(mip);
        if (elements.width * format_.bits / 8 <= tile_.width / 2 && elements.height <= tile_.height / 2 &&
            elements.depth <= tile_.depth) {
            return mip;
        }
    }
    return end;
}

u32 Surface::PlaneTop() const {
    const u32 tail = MipTailStart();
    u32 rows = tail <= record_.highestMip ? tile_.height : 0;
    for (u32 mip = 0; mip < tail; ++mip) rows += RowsOf(mip);
    return format_.planar ? AlignUp(rows, tile_.height) : rows;
}

u32 Surface::ArrayPitch() const {
    if (IsRow()) return CornerOf(record_.highestMip).left + ColumnsOf(record_.highestMip);
    return format_.planar ? 2 * PlaneTop() : PlaneTop();
}

u32 Surface::LayersPerSlice() const {
    if (IsVolume()) return DivideUp(record_.depth, tile_.depth);
    const bool samplesAreSlices =
        !IsControlSurface(record_) && SamplesSideBySide(record_, Has64KTiles()).width == 1;
    return samplesAreSlices ? std::max(record_.sampleCount, 1u) : 1;
}

u64 Surface::Size() const {
    if (IsRow()) return u64{ArrayPitch()} * std::max(record_.arraySize, 1u) * format_.bits / 8;
    const u64 rows = u64{ArrayPitch()} * LayersPerSlice() * std::max(record_.arraySize, 1u);
    return AlignUp(rows, tile_.height) * tile_.depth * Pitch();
}

Place Surface::PlaceOf(u32 slice, u32 mip, u32 depthSlice, bool chroma) const {
    const u32 tail = MipTailStart();
    const Corner corner = CornerOf(mip);
    if (IsRow()) return {.x = (slice * ArrayPitch() + corner.left) * format_.bits / 8};
    Place place{.x = corner.left * format_.bits / 8, .slice = depthSlice % tile_.depth};
    u64 row = u64{slice} * LayersPerSlice() + depthSlice / tile_.depth;
    row = row * ArrayPitch() + (chroma ? PlaneTop() : 0) + corner.top;
    if (mip >= tail) {
        const u32 halvings = mip - tail + 1;
        const u32 rowBits = static_cast<u32>(std::countr_zero(tile_.height));
        if (halvings <= rowBits) {
            row += tile_.height >> halvings;
        } else {
            place.x = (halvings - rowBits - 1) * TailStep * format_.bits / 8;
        }
    }
    const u64 rowsOfTile = tile_.height * tile_.depth;
    place.tileOffset = row / tile_.height * Pitch() * rowsOfTile;
    place.y = static_cast<u32>(row % tile_.height);
    return place;
}

u64 Surface::TileOffset(u32 slice, u32 mip, u32 x, u32 y, u32 z) const {
    constexpr u64 TileSize = 0x10000;
    const Place place = PlaceOf(slice, mip, z * tile_.depth, false);
    return place.tileOffset + (u64{y} * (Pitch() / tile_.width) + x) * TileSize;
}

}  // namespace layout
