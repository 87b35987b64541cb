#include "blt/copy_placement.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 NoMipTail = 15;

// The state with the copy's elements, and with this size.
PlacedSurface Reinterpret(const CopySurface& side, const CopyElement& element, u64 width, u64 height) {
    constexpr u32 Of4 = 1, Of8 = 2, Of16 = 3;  // alignments, in elements
    PlacedSurface placed{side.state, width, height,
                         side.IsTexture() ? static_cast<u32>(side.layout->pitch) : side.rowPitch};
    placed.state.Put(State::Format, element.format);
    placed.state.Set(State::Width, static_cast<u32>(width - 1));
    placed.state.Set(State::Height, static_cast<u32>(height - 1));
    if (element.size > element.ownSize && side.state.Get(State::HorizontalAlignment) == Of16)
        placed.state.Set(State::HorizontalAlignment, element.size == 2 * element.ownSize ? Of8 : Of4);
    return placed;
}

PlacedSurface PlaceRows(const CopySurface& rows, const CopyElement& element, u32 z) {
    PlacedSurface placed = Reinterpret(rows, element, element.Covering(rows.width), rows.height);
    placed.state.Set(State::Address, rows.state.Get(State::Address) + u64{z} * rows.slicePitch);
    return placed;
}

PlacedSurface PlaceDirectly(const CopySurface& texture, CopyRole role, const CopyElement& element) {
    const State& whole = texture.state;
    PlacedSurface placed = Reinterpret(texture, element, element.Covering(whole.Get(State::Width) + 1),
                                       whole.Get(State::Height) + 1);
    if (role == CopyRole::Destination) {
        SelectTarget(placed.state, texture.mip, texture.slice);
        return placed;
    }
    SelectSource(placed.state, texture.mip, texture.slice);
    // With tiles of 64 KiB, 0 means that the tail begins with the first mip.
    if (whole.Get(State::MipTailStart) == 0 && whole.Get(State::TiledResourceMode) == 0)
        placed.state.Put(State::MipTailStart, NoMipTail);
    return placed;
}

siblings::SkmOffsetRequest AskForPlace(const CopySurface& texture, u32 z) {
    using Request = siblings::SkmOffsetRequest;
    constexpr u32 Faces = 6;
    const SkmResourceInfo& layout = *texture.layout;
    const bool isCube = layout.resourceType == siblings::SkmResourceType::TextureCube;
    Request request{.kind = Request::SubresourcePlacement,
                    .arraySlice = isCube ? texture.slice / Faces : texture.slice,
                    .mip = texture.mip,
                    .depthSlice = z,
                    .cubeFace = isCube ? texture.slice % Faces : Request::NoCubeFace,
                    .plane = texture.layoutPlane};
    CallOutside([&] { layout.operations->RequestOffset(&layout, &request); });
    return request;
}

}  // namespace

// A volume whose tiles hold several depth slices stays one. Of all others a single slice is left.
PlacedSurface PlaceByOffset(const CopySurface& texture, CopyRole role, const CopyElement& element, u32 z) {
    const siblings::SkmOffsetRequest place = AskForPlace(texture, texture.isTiledVolume ? 0 : z);
    const auto x = static_cast<u32>(element.OfBytes(place.xOffset));
    PlacedSurface placed =
        Reinterpret(texture, element, x + element.Covering(texture.width), place.yOffset + texture.height);
    placed.x = x;
    placed.y = place.yOffset;

    State& state = placed.state;
    state.Set(State::Address, state.Get(State::Address) + place.tileOffset);
    state.Set(State::MipCount, 0);
    if (state.Get(State::MipTailStart) == 0) state.Put(State::MipTailStart, NoMipTail);
    if (texture.isTiledVolume) {
        placed.slice = z;
        state.Put(State::FirstSlice, place.arrayElement + (role == CopyRole::Destination ? z : 0));
        return placed;
    }
    state.Set(State::Type, State::SurfaceType::Texture2D);
    for (const Field field : {State::IsArray, State::Depth, State::ViewExtent}) state.Set(field, 0);
    return placed;
}

PlacedSurface PlaceSurface(const CopySurface& side, CopyRole role, const CopyElement& element, u32 z) {
    if (!side.IsTexture()) return PlaceRows(side, element, z);
    const bool isVolume = side.state.Get(State::Type) == State::SurfaceType::Texture3D;
    const bool hasOtherElements =
        side.blockWidth > 1 || side.layoutPlane != 0 || element.size < element.ownSize;
    return isVolume || hasOtherElements ? PlaceByOffset(side, role, element, z)
                                        : PlaceDirectly(side, role, element);
}

}  // namespace BRIVO
