#include "sim/gpu/pixel_surface.h"

#include <algorithm>
#include <bit>

namespace sim {

namespace {

constexpr u32 Buffer = 4;  // surface type

constexpr u32 Bits(u32 word, unsigned low, unsigned high) {
    return word >> low & ((1u << (high - low + 1)) - 1);
}

// Format codes stand in order of their size, 64 codes for each.
u32 ElementSizeOf(u32 format) {
    constexpr u32 Sizes[] = {16, 12, 8, 4, 2, 1};
    if (format == 0x1FF) return 1;
    if (format / 64 >= std::size(Sizes))
        throw GpuFault("A built-in kernel uses the format " + Hex(format) + ".");
    return Sizes[format / 64];
}

struct Tile {
    u32 width;
    u32 height;
};

Tile TileOf(u32 mode, u32 elementSize) {
    constexpr Tile Of64K[] = {{256, 256}, {512, 128}, {512, 128}, {1024, 64}, {1024, 64}};
    switch (mode) {
        case 1:
            return Of64K[std::countr_zero(elementSize)];
        case 2:
            return {512, 8};
        case 3:
            return {128, 32};
        default:
            return {64, 1};
    }
}

}  // namespace

PixelSurface::PixelSurface(const std::array<u32, 16>& state, Use use)
    : base_((u64{state[9]} << 32 | state[8]) & 0xFFFF'FFFF'FFFF),
      format_(Bits(state[0], 18, 26)),
      elementSize_(ElementSizeOf(format_)),
      pitch_(Bits(state[3], 0, 17) + 1),
      arrayPitch_(4 * Bits(state[1], 0, 14)),
      slice_(Bits(state[4], 18, 28)),
      top_(4 * Bits(state[5], 21, 23)),
      left_(4 * Bits(state[5], 25, 31)) {
    const bool isBuffer = state[0] >> 29 == Buffer;
    const Tile tile = TileOf(isBuffer ? 0 : Bits(state[0], 12, 13), elementSize_);
    tileWidth_ = tile.width;
    tileHeight_ = tile.height;
    if (isBuffer) return;
    // Mips lie below each other.
    const u32 mip = use == Use::Target ? Bits(state[5], 0, 3) : Bits(state[5], 4, 7);
    const u32 height = Bits(state[2], 16, 29) + 1;
    const u32 alignment = Bits(state[0], 12, 13) == 1 ? tileHeight_ : 4;
    for (u32 above = 0; above < mip; ++above) {
        top_ += base::AlignUp(std::max(height >> above, 1u), alignment);
    }
}

u64 PixelSurface::AddressOf(u32 x, u32 y, u32 depthSlice) const {
    const u64 column = u64{left_ + x} * elementSize_;
    const u64 row = u64{slice_ + depthSlice} * arrayPitch_ + top_ + y;
    if (IsLinear()) return base_ + row * pitch_ + column;
    return base_ + row / tileHeight_ * tileHeight_ * pitch_ + column / tileWidth_ * tileWidth_ * tileHeight_ +
           row % tileHeight_ * tileWidth_ + column % tileWidth_;
}

}  // namespace sim
