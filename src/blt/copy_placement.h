#pragma once

#include "blt/copy_format.h"
#include "blt/rectangle.h"

namespace BRIVO {

// The surface that a draw binds for one side and one depth slice of a copy. Sizes count the copy's elements.
struct PlacedSurface {
    SurfaceStateDescriptor state;
    u64 width;  // of the surface; may exceed what the state's fields can hold
    u64 height;
    u32 pitch;  // in bytes; 0 for a linear one-dimensional texture
    u32 x = 0;  // where the subresource begins in the surface
    u32 y = 0;
    u32 slice = 0;  // the depth slice, for the kernel that reads volumes

    bool FitsItsState() const {
        return width <= LargestTarget && height <= LargestTarget &&
               pitch <= SurfaceStateDescriptor::Pitch.Mask() + 1;
    }
};

inline constexpr u32 NoMipTail = SurfaceStateDescriptor::NoMipTail;

// Returns the surface of one side, changed to the copy's elements and to this size.
inline PlacedSurface Reinterpret(const CopySurface& side, const CopyElement& element, u64 width, u64 height) {
    using State = SurfaceStateDescriptor;
    constexpr u32 Of4 = 1, Of8 = 2, Of16 = 3;  // alignments, in elements
    PlacedSurface placed{side.state, width, height,
                         side.IsTexture() ? static_cast<u32>(side.layout->pitch) : side.rowPitch};
    SetSurfaceStateFormatCode(placed.state.dwords[0], element.format);
    placed.state.Set(State::Width, static_cast<u32>(width - 1));
    placed.state.Set(State::Height, static_cast<u32>(height - 1));
    if (element.size > element.ownSize && side.state.Get(State::HorizontalAlignment) == Of16)
        placed.state.Set(State::HorizontalAlignment, element.size == 2 * element.ownSize ? Of8 : Of4);
    return placed;
}

inline PlacedSurface PlaceRows(const CopySurface& rows, const CopyElement& element, u32 z) {
    using State = SurfaceStateDescriptor;
    PlacedSurface placed = Reinterpret(rows, element, element.Covering(rows.width), rows.height);
    placed.state.Set(State::Address, rows.state.Get(State::Address) + u64{z} * rows.slicePitch);
    return placed;
}

inline PlacedSurface PlaceDirectly(const CopySurface& texture, CopyRole role, const CopyElement& element) {
    using State = SurfaceStateDescriptor;
    const State& whole = texture.state;
    PlacedSurface placed = Reinterpret(texture, element, element.Covering(whole.Get(State::Width) + 1),
                                       whole.Get(State::Height) + 1);
    if (role == CopyRole::Destination) {
        SelectTarget(placed.state, texture.mip, texture.slice);
        return placed;
    }
    SelectSource(placed.state, texture.mip, texture.slice);
    // In textures with tiles of 64 KiB, 0 means that the mip tail begins with the first mip. In others, it
    // means that there is no tail.
    if (whole.Get(State::MipTailStart) == 0 && whole.Get(State::TiledResourceMode) == 0)
        placed.state.Put(State::MipTailStart, NoMipTail);
    return placed;
}

// Asks the layout where the subresource lies, and describes only the subresource.
PlacedSurface PlaceByOffset(const CopySurface& texture, CopyRole role, const CopyElement& element, u32 z);

// Selects the mip and slice in the surface state if the GPU can find the subresource by them. Otherwise
// describes only the subresource, by its offset.
inline PlacedSurface PlaceSurface(const CopySurface& side, CopyRole role, const CopyElement& element, u32 z) {
    using State = SurfaceStateDescriptor;
    if (!side.IsTexture()) return PlaceRows(side, element, z);
    const bool isVolume = side.state.Get(State::Type) == State::SurfaceType::Texture3D;
    const bool hasOtherElements =
        side.blockWidth > 1 || side.layoutPlane != 0 || element.size < element.ownSize;
    return isVolume || hasOtherElements ? PlaceByOffset(side, role, element, z)
                                        : PlaceDirectly(side, role, element);
}

}  // namespace BRIVO
