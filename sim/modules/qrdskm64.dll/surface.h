#pragma once

#include "formats.h"

// How surfaces lie in memory.
//
// A surface is a grid of tiles, one row of tiles after the other; a tile's bytes are stored row by row.
// Linear surfaces have tiles of 64 bytes and one row.
//
// - A mip begins at a multiple of the record's alignments. The second lies below the first, the third beside
//   the second, and all others below the third; those of one-dimensional textures lie in a row.
// - The pitch is the widest row of mips in whole tiles. The array pitch is the distance between slices: the
//   heights of all mips together, although some mips lie side by side.
// - A linear one-dimensional texture is a single row, in which slices follow one another too. It has no
//   pitch, and its array pitch counts elements.
// - With tiles of 64 KiB, mips lie below each other in whole tiles. Those of at most half a tile each way
//   share one, the mip tail: the first takes the lower half of its rows, the next the lower half of what is
//   left, and so on.
// - The chroma plane of a planar surface lies below the luma plane and takes as many rows. Its elements are
//   twice as large, so its tiles of 64 KiB have another shape. Planar surfaces have no mip tail.
// - Each sample has slices of its own. But in depth and stencil surfaces, and with tiles of 64 KiB, the
//   samples of a texel lie side by side, as 2 x 1, 2 x 2, 4 x 2 or 4 x 4 elements.
// - An element of a compression or hierarchical-depth surface covers 8 x 4 texels. The control surface of a
//   multisampled surface has an element for each texel.

namespace layout {

using siblings::SkmResourceInfo;

struct Extent {
    u32 width;
    u32 height;
    u32 depth;
};

struct Tile {
    u32 width;  // in bytes
    u32 height;
    u32 depth;
};

struct TileMode {
    static constexpr i32 Linear = 0;
    static constexpr i32 X = 1;
    static constexpr i32 Y = 2;
    static constexpr i32 Stencil = 3;
    static constexpr i32 Texture2D64K = 4;  // and the next four: elements of 1 to 16 bytes
    static constexpr i32 Texture3D64K = 9;  // and the next four
    static constexpr i32 Count = 14;
};

const Tile& TileOf(i32 mode);

// A place in a surface: where its row of tiles starts, and the offset from there.
struct Place {
    u64 tileOffset = 0;
    u32 x = 0;  // in bytes
    u32 y = 0;  // in rows
    u32 slice = 0;
};

// The geometry of a record whose description, tile mode and alignments are filled in.
class Surface {
  public:
    explicit Surface(const SkmResourceInfo& record);

    Extent Texels(u32 mip) const;
    Extent Samples(u32 mip) const;  // with the samples that lie side by side
    Extent Tiles(u32 mip) const;    // of a slice

    u64 Pitch() const;       // in bytes
    u32 ArrayPitch() const;  // in rows, or in elements if the surface is a single row
    u32 PlaneTop() const;    // the first row of the chroma plane
    u64 Size() const;

    bool IsOneDimensional() const { return record_.resourceType == 1; }
    bool IsVolume() const { return record_.resourceType == 3; }
    bool Has64KTiles() const { return record_.tileMode >= TileMode::Texture2D64K; }
    // The first mip of the mip tail; one past the highest if there is no tail.
    u32 MipTailStart() const;

    Place PlaceOf(u32 slice, u32 mip, u32 depthSlice, bool chroma) const;
    // Where a tile of 64 KiB begins. `x`, `y` and `z` count the tiles of the mip.
    u64 TileOffset(u32 slice, u32 mip, u32 x, u32 y, u32 z) const;

  private:
    struct Corner {
        u32 left, top;  // in elements
    };
    bool IsRow() const { return IsOneDimensional() && record_.tileMode == TileMode::Linear; }
    Corner CornerOf(u32 mip) const;
    Extent Elements(u32 mip) const;
    u32 ColumnsOf(u32 mip) const;  // aligned
    u32 RowsOf(u32 mip) const;
    u32 LayersPerSlice() const;

    const SkmResourceInfo& record_;
    const Format& format_;
    const Tile& tile_;
};

}  // namespace layout
