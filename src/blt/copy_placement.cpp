#include "blt/copy_placement.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

siblings::SkmOffsetRequest QueryPlacement(const CopySurface& texture, u32 z) {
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
    CallOutside([&] { layout.operations->QuerySubresourceOffset(&layout, &request); });
    return request;
}

}  // namespace

// A volume whose tiles hold several depth slices stays a volume. All other textures are described as a single
// two-dimensional slice.
PlacedSurface PlaceByOffset(const CopySurface& texture, CopyRole role, const CopyElement& element, u32 z) {
    const siblings::SkmOffsetRequest place = QueryPlacement(texture, texture.isTiledVolume ? 0 : z);
    const auto x = static_cast<u32>(element.OfBytes(place.xOffset));
    PlacedSurface placed =
        Reinterpret(texture, element, x + element.Covering(texture.width), place.yOffset + texture.height);
    placed.x = x;
    placed.y = place.yOffset;

    State& state = placed.state;
    if (placed.pitch == 0) {  // a one-dimensional texture, which is described as a two-dimensional one here
        placed.pitch = static_cast<u32>(placed.width * element.size);
        state.Set(State::Pitch, placed.pitch - 1);
    }
    state.Set(State::Address, state.Get(State::Address) + place.tileOffset);
    state.Set(State::MipCount, 0);
    if (state.Get(State::MipTailStart) == 0) state.Put(State::MipTailStart, NoMipTail);
    if (texture.isTiledVolume) {
        placed.slice = z;
        state.Put(State::FirstSlice, place.arrayElement + (role == CopyRole::Destination ? z : 0));
        return placed;
    }
    state.Set(State::Type, State::SurfaceType::Texture2D);
    for (const auto field : {State::IsArray, State::Depth, State::ViewExtent}) state.Set(field, 0);
    return placed;
}

}  // namespace BRIVO
