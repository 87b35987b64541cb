#pragma once

#include "siblings/skm_allocation.h"

// Queries about a laid-out surface, for surface states, copies and the layout of resources. They also cover
// the auxiliary surfaces inside its allocation.

namespace BRIVO {

using siblings::SkmResourceInfo;

// These functions return the codes of a layout's tiling and alignments for the GPU's surface states.
u32 GetTileModeCode(const SkmResourceInfo& layout);
u32 GetTileWalkCode(const SkmResourceInfo& layout);
u32 GetHAlignCode(const SkmResourceInfo& layout);
u32 GetVAlignCode(const SkmResourceInfo& layout);

// The kinds of tiling that built-in operations distinguish.
struct TilingKind {
    enum : u32 { X, Y, Stencil, Linear, Block4K, Block64K };
};
u32 GetTilingKind(const SkmResourceInfo& layout);

// Whether the surface is a volume in tiles of 64 KiB, each of which holds several depth slices. With a
// footprint of several slices, any surface counts as a volume.
bool HasTileWalkTiling(const SkmResourceInfo& layout, u32 footprintDepth = 0);
// The width of a mip in the coarse pixels that a resolve of its compression draws.
u32 GetAuxWidthForMip(const SkmResourceInfo& layout, u32 mip);

// The names of these two mislead. They describe the auxiliary surface inside the allocation if there is one,
// else the surface itself.
u32 GetQPitch(const SkmResourceInfo& layout);        // the number of tiles in a row
u32 GetSurfacePitch(const SkmResourceInfo& layout);  // the number of rows from one array slice to the next
// For the surface itself, whatever else lies inside its allocation.
u32 GetTilesPerRow(const SkmResourceInfo& layout);  // 0 for a linear one
u32 GetTileSize(const SkmResourceInfo& layout);     // in bytes

// Surfaces that lie inside the allocation of the main one. The offset is 0 if there is none.
enum class AuxInside { Compression, ClearColor };
u64 GetAuxSurfaceOffset(const SkmResourceInfo& layout, AuxInside surface);
u64 GetAuxSurfaceSize(const SkmResourceInfo& layout, AuxInside surface);

// The size of a surface in the standard swizzle, without auxiliary surfaces.
u64 GetStandardSwizzleSize(const SkmResourceInfo& layout);

}  // namespace BRIVO
