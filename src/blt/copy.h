#pragma once

#include "blt/copy_surface.h"

// Copies to, from and between textures.

namespace BRIVO {

class KernelDispatchPackage;

// The formats of the two sides are matched.
struct CopyKernelParams {
    const CopySurface& destination;
    const CopySurface& source;
    ddi::Box box;  // in elements of the source
    u32 x, y, z;   // where it goes
};

// The copy of a box of texels, or without one of the whole source, cut down to what lies inside both sides;
// empty where that is nothing. Throws E_INVALIDARG where a footprint leaves its buffer.
CopyKernelParams ClipCopy(const CopySurface& destination, u32 x, u32 y, u32 z, const CopySurface& source,
                          const ddi::Box* box);

inline bool IsEmpty(const ddi::Box& box) {
    return box.right <= box.left || box.bottom <= box.top || box.back <= box.front;
}

// The box is not empty.
void BuildCopyKernelArgs(const CopyKernelParams& copy, KernelDispatchPackage& package);

// All mips and slices that both textures have of one plane.
struct PlaneCopyParams {
    const Resource& destination;
    const Resource& source;
    u32 plane;

    struct Sides {
        CopySurface destination, source;
    };
    // Throws what MatchFormats does.
    Sides SidesOf(u32 mip, u32 slice) const;
};
void BuildCopyKernelArgsFlag0(const PlaneCopyParams& copy, KernelDispatchPackage& package);

}  // namespace BRIVO
