#pragma once

#include "blt/copy_surface.h"

// Copies to, from and between textures.

namespace BRIVO {

class KernelDispatchPackage;

// MatchFormats must have been called for the two sides.
struct CopyKernelParams {
    const CopySurface& destination;
    const CopySurface& source;
    ddi::Box box;  // in elements of the source
    u32 x, y, z;   // where the box goes in the destination
};

// Returns the copy of a box, or of the whole source if `box` is null, cut down to what lies inside both
// sides. The arguments are in texels. If nothing lies inside both sides, the returned box is empty. Throws
// E_INVALIDARG if the copy exceeds a buffer or the pitch of its rows.
CopyKernelParams ClipCopy(const CopySurface& destination, u32 x, u32 y, u32 z, const CopySurface& source,
                          const ddi::Box* box);

inline bool IsEmpty(const ddi::Box& box) {
    return box.right <= box.left || box.bottom <= box.top || box.back <= box.front;
}

// The box must not be empty.
void BuildCopyKernelArgs(const CopyKernelParams& copy, KernelDispatchPackage& package);

// A copy of one plane: all mips and slices that both textures have.
struct PlaneCopyParams {
    const Resource& destination;
    const Resource& source;
    u32 plane;

    struct Sides {
        CopySurface destination, source;
    };
    // Throws E_INVALIDARG if the two subresources do not exist or do not match.
    Sides SidesOf(u32 mip, u32 slice) const;
};
void BuildCopyKernelArgsFlag0(const PlaneCopyParams& copy, KernelDispatchPackage& package);

}  // namespace BRIVO
