#include "blt/clear_layout.h"

#include "blt/layout_surface.h"
#include "blt/rectangle.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 TileWidth = 128, TileHeight = 32;  // in bytes and rows

ClearSurfaceLayout ChooseClearLaneFormat(const State& view) {
    const u64 elements = DecodeBufferSurfaceSize(view);
    if (view.Get(State::Format) == RawFormat::Bits32) {
        // Elements are joined only if the view's address and size are multiples of the joined size.
        const u64 bytes = view.Get(State::Address) | elements * sizeof(u32);
        if (bytes % 16 == 0) return {RawFormat::Bits128, 16, 4, elements / 4};
        if (bytes % 8 == 0) return {GpuFormat::R16G16B16A16_UINT, 8, 2, elements / 2};
    }
    return {view.Get(State::Format), view.Get(State::Pitch) + 1, 1, elements};
}

// Splits the buffer into rows of the largest width, then one row of tiles, then what is left.
void SplitClearRange(ClearSurfaceLayout& layout, u32 alignment) {
    constexpr u64 MaxElements = u64{LargestTarget} * LargestTarget;
    const u32 texelsOfTile = base::AlignUp(TileWidth / layout.texelPitch, alignment);
    if (layout.texelCount < texelsOfTile * TileHeight ||
        layout.texelCount * layout.lanesPerTexel >= MaxElements)
        return;

    auto left = static_cast<u32>(layout.texelCount);
    const auto add = [&](u32 width, u32 height, bool isTiled) {
        if (width * height != 0) layout.pieces[layout.pieceCount++] = {width, height, isTiled};
        left -= width * height;
    };
    const u32 widest = LargestTarget / layout.lanesPerTexel;
    add(widest, left / widest / TileHeight * TileHeight, true);
    add(left / TileHeight / texelsOfTile * texelsOfTile, TileHeight, true);
    add(left, 1, false);
}

}  // namespace

ClearSurfaceLayout ComputeClearSurfaceLayout(const State& view) {
    constexpr u32 TileAlignment = TileWidth * TileHeight;
    ClearSurfaceLayout layout = ChooseClearLaneFormat(view);
    const u32 alignmentCode = view.Get(State::HorizontalAlignment);
    if (view.Get(State::Address) % TileAlignment == 0 && TileWidth % layout.texelPitch == 0 &&
        alignmentCode != 0)
        SplitClearRange(layout, 2u << alignmentCode);
    return layout;
}

}  // namespace BRIVO
