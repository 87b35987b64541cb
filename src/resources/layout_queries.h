#pragma once

#include "siblings/skm_allocation.h"

// What surface states, copies and the layout of resources need to know of a laid-out surface. The numbers of
// an auxiliary surface that lives inside the record's allocation come from the same queries.

namespace BRIVO {

using siblings::SkmResourceInfo;

// The codes of the GPU's surface states.
u32 GetTileModeCode(const SkmResourceInfo& layout);
u32 GetTileWalkCode(const SkmResourceInfo& layout);
u32 GetHAlignCode(const SkmResourceInfo& layout);
u32 GetVAlignCode(const SkmResourceInfo& layout);

// How the built-in kernels tell tilings apart.
struct TilingKind {
    enum : u32 { X, Y, Stencil, Linear, Block4K, Block64K };
};
u32 GetTilingKind(const SkmResourceInfo& layout);

// A volume in tiles of 64 KiB, each of which holds several depth slices. A footprint with depth makes a
// volume of the memory that it lies in.
bool HasTileWalkTiling(const SkmResourceInfo& layout, u32 footprintDepth = 0);
// The width of a mip in the coarse pixels that a resolve of its compression draws.
u32 GetAuxWidthForMip(const SkmResourceInfo& layout, u32 mip);

// For the auxiliary surface inside the allocation if there is one, else for the surface itself.
u32 GetQPitch(const SkmResourceInfo& layout);        // the tiles in one row of them
u32 GetSurfacePitch(const SkmResourceInfo& layout);  // the rows from one array slice to the next
// For the surface itself, whatever else lies inside its allocation.
u32 GetTilesPerRow(const SkmResourceInfo& layout);  // 0 for a linear one
u32 GetTileSize(const SkmResourceInfo& layout);     // in bytes

// Surfaces that live inside the allocation of the main one.
enum class AuxInside { Compression, ClearColor };
u64 GetAuxSurfaceOffset(const SkmResourceInfo& layout, AuxInside surface);
u64 GetAuxSurfaceSize(const SkmResourceInfo& layout, AuxInside surface);

// The size of a surface in the standard swizzle, without auxiliary surfaces.
u64 GetStandardSwizzleSize(const SkmResourceInfo& layout);

}  // namespace BRIVO
