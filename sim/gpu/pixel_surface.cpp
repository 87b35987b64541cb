#include "sim/gpu/pixel_surface.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "sim/gpu/bits.h"

namespace sim {

namespace {

using Tiling = PixelSurface::Tiling;

// Format codes are ordered by element size, with 64 codes for each size.
u32 ElementSizeOf(u32 format) {
    constexpr u32 Sizes[] = {16, 12, 8, 4, 2, 1};
    if (format == 0x1FF) return 1;
    if (format / 64 >= std::size(Sizes))
        throw GpuFault("A built-in kernel uses the unsupported format " + Hex(format) + ".");
    return Sizes[format / 64];
}

PixelSurface::Description Decode(const std::array<u32, 16>& state, PixelSurface::Use use) {
    constexpr u32 OneDimensional = 0, Volume = 2, Buffer = 4, Null = 7;
    constexpr Tiling Tilings[] = {Tiling::Linear, Tiling::Stencil, Tiling::X, Tiling::Y};
    const u32 type = FieldAt(state[0], 29, 3);
    const auto alignmentOf = [](u32 code) {
        if (code == 0) throw GpuFault("A surface state has no alignment for its mips.");
        return 2u << code;
    };
    if (type == Null) throw GpuFault("A built-in kernel uses a null surface.");

    PixelSurface::Description surface;
    surface.address = (u64{state[9]} << 32 | state[8]) & 0xFFFF'FFFF'FFFF;
    surface.format = FieldAt(state[0], 18, 9);
    surface.elementSize = ElementSizeOf(surface.format);
    surface.pitch = FieldAt(state[3], 0, 18) + 1;
    if (type == Buffer) {
        if (surface.pitch != surface.elementSize)
            throw GpuFault("The element size of a buffer does not match its format.");
        surface.width =
            u64{FieldAt(state[2], 0, 7) | FieldAt(state[2], 16, 14) << 7 | FieldAt(state[3], 21, 11) << 21} +
            1;
        return surface;
    }
    surface.tiling = FieldAt(state[5], 18, 2) != 0 ? Tiling::Tiles64K : Tilings[FieldAt(state[0], 12, 2)];
    surface.isVolume = type == Volume;
    surface.isOneDimensional = type == OneDimensional;
    surface.columnAlignment = alignmentOf(FieldAt(state[0], 14, 2));
    surface.rowAlignment = alignmentOf(FieldAt(state[0], 16, 2));
    surface.width = FieldAt(state[2], 0, 14) + 1;
    surface.height = FieldAt(state[2], 16, 14) + 1;
    surface.arrayPitch = 4 * FieldAt(state[1], 0, 15);
    surface.mip = use == PixelSurface::Use::Target ? FieldAt(state[5], 0, 4) : FieldAt(state[5], 4, 4);
    surface.mipTailStart = FieldAt(state[5], 8, 4);
    surface.firstSlice = FieldAt(state[4], 18, 11);
    surface.samples = 1u << FieldAt(state[4], 3, 3);
    surface.isDepthOrStencil = FieldAt(state[4], 6, 1) != 0;
    surface.left = 4 * FieldAt(state[5], 25, 7);
    surface.top = 4 * FieldAt(state[5], 21, 3);
    if (surface.tiling == Tiling::Linear && !surface.isOneDimensional &&
        surface.pitch < surface.width * surface.elementSize)
        throw GpuFault("The rows of the surface at " + Hex(surface.address) + " are longer than its pitch.");
    return surface;
}

// Simulates compression by changing all bytes. A second call restores them.
void FlipBytes(std::span<u8> bytes) {
    for (u8& byte : bytes) byte ^= 0xC3;
}

template <class Size>
Size ElementsOf(Size texels, u32 mip, u32 block) {
    return (std::max<Size>(texels >> mip, 1) + block - 1) / block;
}

}  // namespace

PixelSurface::PixelSurface(const std::array<u32, 16>& state, Use use) : PixelSurface(Decode(state, use)) {}

PixelSurface::PixelSurface(const Description& description)
    : description_(description),
      tile_(ChooseTile()),
      width_(ElementsOf(description.width, description.mip, description.blockWidth)),
      height_(ElementsOf(description.height, description.mip, description.blockHeight)),
      left_(description.left),
      top_(description.top) {
    if (description.tiling != Tiling::Linear &&
        (description.address % 4096 != 0 || description.pitch % tile_.width != 0))
        throw GpuFault("The surface at " + Hex(description.address) + " does not consist of whole tiles.");
    if (description.tiling == Tiling::Linear && std::has_single_bit(description.elementSize) &&
        description.address % description.elementSize != 0)
        throw GpuFault("The surface at " + Hex(description.address) + " begins within an element of " +
                       std::to_string(description.elementSize) + " bytes.");
    if (description.isDepthOrStencil || description.tiling == Tiling::Tiles64K) {
        sampleRows_ = 1u << std::countr_zero(description.samples) / 2;
        sampleColumns_ = description.samples / sampleRows_;
    }
    FindMip();
}

PixelSurface::Tile PixelSurface::ChooseTile() const {
    constexpr Tile Flat[] = {{256, 256}, {512, 128}, {512, 128}, {1024, 64}, {1024, 64}};
    constexpr Tile Deep[] = {{64, 32, 32}, {64, 32, 32}, {128, 32, 16}, {256, 16, 16}, {256, 16, 16}};
    switch (description_.tiling) {
        case Tiling::X:
            return {512, 8};
        case Tiling::Y:
            return {128, 32};
        case Tiling::Stencil:
            return {64, 64};
        case Tiling::Tiles64K:
            return (description_.isVolume ? Deep : Flat)[std::countr_zero(description_.elementSize)];
        default:
            return {1, 1};
    }
}

// The second mip lies below the first. All smaller ones lie beside the second, below each other. The mips of
// one-dimensional surfaces lie in a row.
void PixelSurface::FindMip() {
    const Description& surface = description_;
    if (surface.tiling == Tiling::Tiles64K) return FindMipInTiles64K();
    const auto columnsOf = [&](u32 mip) {
        return base::AlignUp(static_cast<u32>(ElementsOf(surface.width, mip, surface.blockWidth)),
                             surface.columnAlignment);
    };
    if (surface.isOneDimensional) {
        for (u32 before = 0; before < surface.mip; ++before) left_ += columnsOf(before);
        return;
    }
    if (surface.mip >= 2) left_ += columnsOf(1);
    for (u32 above = 0; above < surface.mip; ++above) {
        if (above != 1)
            top_ +=
                base::AlignUp(ElementsOf(surface.height, above, surface.blockHeight), surface.rowAlignment);
    }
}

// In tiles of 64 KiB, mips lie below each other. In the tail, each takes the lower half of the rows that are
// left. The last ones lie side by side in the first row.
void PixelSurface::FindMipInTiles64K() {
    const Description& surface = description_;
    for (u32 above = 0; above < std::min(surface.mip, surface.mipTailStart); ++above)
        top_ += base::AlignUp(ElementsOf(surface.height, above, surface.blockHeight), tile_.height);
    if (surface.mip < surface.mipTailStart) return;
    u32 rows = tile_.height / 2;
    for (u32 before = surface.mipTailStart; before < surface.mip; ++before) {
        if (rows == 0) left_ += 4;
        rows /= 2;
    }
    top_ += rows;
}

u64 PixelSurface::ColumnOf(u32 x, u32 sample) const {
    return (left_ + u64{x} * sampleColumns_ + sample % sampleColumns_) * ElementSize();
}

u64 PixelSurface::AddressOfByte(u64 column, const Row& row) const {
    const u32 slice = description_.firstSlice + row.slice;
    if (IsRow()) return description_.address + u64{slice} * description_.arrayPitch * ElementSize() + column;
    const u32 sampleSlices = Samples() / (sampleColumns_ * sampleRows_);
    const u64 layer = u64{slice / tile_.depth} * sampleSlices + row.sample % sampleSlices;
    const u64 line = layer * description_.arrayPitch + top_ + row.y * sampleRows_ +
                     row.sample / sampleColumns_ % sampleRows_;

    const u64 linesOfTile = tile_.height * tile_.depth;
    const u64 tile =
        (line / tile_.height * description_.pitch + column / tile_.width * tile_.width) * linesOfTile;
    const u64 lineInTile = slice % tile_.depth * tile_.height + line % tile_.height;
    return description_.address + tile + lineInTile * tile_.width + column % tile_.width;
}

u64 PixelSurface::AddressOf(u32 x, u32 y, u32 slice, u32 sample) const {
    return AddressOfByte(ColumnOf(x, sample), {x, y, slice, sample});
}

// Calls `copy(address, offset in the row, size)` for each run of contiguous bytes.
template <class Copy>
void PixelSurface::ForEachRun(const Row& row, u64 size, Copy&& copy) const {
    if (sampleColumns_ != 1) {
        for (u32 i = 0; u64{i} * ElementSize() < size; ++i)
            copy(AddressOf(row.x + i, row.y, row.slice, row.sample), u64{i} * ElementSize(), ElementSize());
        return;
    }
    const u64 first = ColumnOf(row.x, 0);
    for (u64 done = 0; done < size;) {
        const u64 inTile = tile_.width - (first + done) % tile_.width;
        const u64 run = description_.tiling == Tiling::Linear ? size : std::min(size - done, inTile);
        copy(AddressOfByte(first + done, row), done, run);
        done += run;
    }
}

PixelSurface PixelSurface::Compressed(bool isCompressed) const {
    PixelSurface surface = *this;
    surface.description_.isCompressed = isCompressed;
    return surface;
}

void PixelSurface::Read(GpuMemory& memory, const Row& row, std::span<u8> elements) const {
    ForEachRun(row, elements.size(),
               [&](u64 address, u64 offset, u64 size) { memory.Read(address, &elements[offset], size); });
    if (description_.isCompressed) FlipBytes(elements);
}

void PixelSurface::ReadAll(GpuMemory& memory) const {
    std::vector<u8> row(Width() * ElementSize());
    for (u32 sample = 0; sample < Samples(); ++sample) {
        for (u32 y = 0; y < Height(); ++y) Read(memory, {0, y, 0, sample}, row);
    }
}

void PixelSurface::Write(GpuMemory& memory, const Row& row, std::span<const u8> elements) const {
    std::vector<u8> compressed;
    if (description_.isCompressed) {
        compressed.assign(elements.begin(), elements.end());
        FlipBytes(compressed);
        elements = compressed;
    }
    ForEachRun(row, elements.size(),
               [&](u64 address, u64 offset, u64 size) { memory.Write(address, &elements[offset], size); });
}

}  // namespace sim
