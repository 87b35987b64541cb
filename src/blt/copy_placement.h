#pragma once

#include "blt/copy_format.h"
#include "blt/rectangle.h"

namespace BRIVO {

// One depth slice of a side of a copy, as a piece binds it. Sizes count the copy's elements.
struct PlacedSurface {
    SurfaceStateDescriptor state;
    u64 width;  // of the state; they may be more than its fields hold
    u64 height;
    u32 pitch;
    u32 x = 0;  // where the subresource begins in it
    u32 y = 0;
    u32 slice = 0;  // for the kernel that reads volumes

    bool FitsItsState() const {
        return width <= LargestTarget && height <= LargestTarget &&
               pitch - 1 <= SurfaceStateDescriptor::Pitch.Mask();
    }
};

// Names mip and slice in the state where the GPU finds them so, else as below.
PlacedSurface PlaceSurface(const CopySurface& side, CopyRole role, const CopyElement& element, u32 z);
// Asks the layout where the subresource lies, and describes that alone.
PlacedSurface PlaceByOffset(const CopySurface& texture, CopyRole role, const CopyElement& element, u32 z);

}  // namespace BRIVO
