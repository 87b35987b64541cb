#pragma once

#include <array>
#include <span>

#include "sim/gpu/memory.h"

namespace sim {

// Finds the elements of one mip of a surface in memory, by the layout rules of the simulated memory-layout
// module. A buffer is a surface of one row.
class PixelSurface {
  public:
    enum class Tiling { Linear, X, Y, Stencil, Tiles64K };
    struct Description {
        u64 address = 0;
        u32 format = 0;  // the GPU's code, if there is one
        u32 elementSize = 1;
        Tiling tiling = Tiling::Linear;
        bool isVolume = false;
        bool isOneDimensional = false;
        u64 width = 1;  // of mip 0, in texels
        u32 height = 1;
        u32 blockWidth = 1;  // the texels of an element
        u32 blockHeight = 1;
        u64 pitch = 0;
        u32 arrayPitch = 0;  // in rows, or in elements if the surface is a single row
        u32 mip = 0;
        u32 mipTailStart = 15;  // used only with tiles of 64 KiB
        u32 firstSlice = 0;
        u32 columnAlignment = 16;  // of mips, in elements; the defaults are those of depth buffers
        u32 rowAlignment = 4;
        u32 samples = 1;
        bool isDepthOrStencil = false;  // samples lie side by side, as always in tiles of 64 KiB
        u32 left = 0;                   // where mip 0 begins, in elements from the address
        u32 top = 0;
        bool isCompressed = false;  // its bytes in memory are not those of its elements
    };
    // Throws GpuFault for an address or a pitch that does not fit the tiles or the elements.
    explicit PixelSurface(const Description& description);

    enum class Use { Target, Source };  // their surface states have the mip in different fields
    PixelSurface(const std::array<u32, 16>& state, Use use);

    const Description& Described() const { return description_; }
    u32 ElementSize() const { return description_.elementSize; }
    u32 FormatCode() const { return description_.format; }
    u32 Samples() const { return description_.samples; }
    PixelSurface Compressed(bool isCompressed) const;
    // The size of the mip, in elements.
    u64 Width() const { return width_; }
    u32 Height() const { return height_; }

    // `slice` is an array or depth slice, counted from `Description::firstSlice`.
    u64 AddressOf(u32 x, u32 y, u32 slice = 0, u32 sample = 0) const;

    // Elements from (x, y) on to the right.
    struct Row {
        u32 x, y;
        u32 slice = 0;
        u32 sample = 0;
    };
    void Read(class GpuMemory& memory, const Row& row, std::span<u8> elements) const;
    void Write(class GpuMemory& memory, const Row& row, std::span<const u8> elements) const;
    // Reads all samples of the first slice, only to report the accesses to `memory`.
    void ReadAll(class GpuMemory& memory) const;

  private:
    struct Tile {
        u32 width;  // in bytes
        u32 height;
        u32 depth = 1;
    };
    // A linear one-dimensional surface is a single row, in which its slices follow one another.
    bool IsRow() const { return description_.isOneDimensional && description_.tiling == Tiling::Linear; }
    Tile ChooseTile() const;
    void FindMip();
    void FindMipInTiles64K();
    u64 ColumnOf(u32 x, u32 sample) const;
    u64 AddressOfByte(u64 column, const Row& row) const;
    template <class Copy>
    void ForEachRun(const Row& row, u64 size, Copy&& copy) const;

    Description description_;
    Tile tile_;
    u32 sampleColumns_ = 1;  // how many samples of a pixel lie side by side, and in how many rows
    u32 sampleRows_ = 1;
    u64 width_;
    u32 height_;
    u32 left_;  // where the mip begins in its slice
    u32 top_;
};

}  // namespace sim
