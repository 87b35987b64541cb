#include "descriptors/view_parts.h"

#include <algorithm>

#include "resources/view_state.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;
using ddi::ViewDimension;
using Place = siblings::SkmOffsetRequest;

// If the count is too large, the view has all slices from the first one on.
void SetVolumeSlices(SurfaceStateDescriptor& view, const Resource& resource,
                     const ddi::TextureTarget& target) {
    const u32 depth = std::max(u32{resource.Shape().depthOrArraySize} >> target.mip, 1u);
    const u32 following = depth - std::min(target.firstSlice, depth - 1);
    view.Set(State::FirstSlice, target.firstSlice);
    view.Set(State::ViewExtent, std::min(target.sliceCount, following) - 1);
}

void Halve(SurfaceStateDescriptor& view, State::Field size) {
    view.Set(size, (view.Get(size) + 1) / 2 - 1);
}

// Gives a view the tiling of a plane that has memory of its own.
void TakeTiling(SurfaceStateDescriptor& view, const siblings::SkmResourceInfo& layout) {
    const SurfaceStateDescriptor plane =
        CallOutside([&] { return EncodeViewSurfaceStateLayout(layout, 0, 0); });
    for (const auto field : {State::Pitch, State::ArrayPitch, State::TileMode, State::HorizontalAlignment,
                             State::VerticalAlignment, State::TiledResourceMode, State::MipTailStart})
        view.Set(field, plane.Get(field));
}

// Makes a view begin at a place in its surface. The address selects a tile, and the offset fields a place in
// that tile, in steps of 4 elements and 4 rows, to which mips and planes are aligned. Linear surfaces have no
// tiles and need only the address.
void BeginAt(SurfaceStateDescriptor& view, const siblings::SkmResourceInfo& layout, u64 address,
             const Place& place, ddi::Format format) {
    const u32 tiles = GetTilesPerRow(layout);
    if (tiles == 0) return view.Set(State::Address, address + place.yOffset * layout.pitch + place.xOffset);
    const auto tileWidth = static_cast<u32>(layout.pitch / tiles);
    view.Set(State::Address, address + u64{place.xOffset / tileWidth} * GetTileSize(layout));
    view.Set(State::OffsetX, place.xOffset % tileWidth / SurfaceFormatOf(format).BytesPerElement() / 4);
    view.Set(State::OffsetY, place.yOffset / 4);
}

void EncodeViewSurfaceStatePlane(SurfaceStateDescriptor& view, const Resource& resource,
                                 const PlaneOfView& plane) {
    const bool isAlone = resource.ExtraPlaneCount() != 0;  // each plane has memory of its own
    const u32 extraPlane = std::min(plane.index, resource.ExtraPlaneCount());
    const ResourceAllocation main{.layout = &resource.Layout(), .gpuAddress = resource.GpuAddress()};
    const ResourceAllocation& surface = extraPlane != 0 ? resource.ExtraPlane(extraPlane - 1) : main;
    const siblings::SkmResourceInfo& layout = *surface.layout;

    Place place{.kind = isAlone ? Place::PlanePlacement : Place::SubresourcePlacement,
                .arraySlice = plane.slice,
                .cubeFace = Place::NoCubeFace,
                .plane = isAlone ? 0u : plane.code};
    CallOutside([&] { layout.operations->QuerySubresourceOffset(&layout, &place); });
    BeginAt(view, layout, surface.gpuAddress + (isAlone ? place.offset : place.tileOffset), place,
            plane.format);
    view.Set(State::FirstSlice, 0);
    if (extraPlane != 0) TakeTiling(view, layout);
    // ArrayPitch is the distance between slices. With a single slice, it holds the rows of a plane instead.
    if (view.Get(State::ViewExtent) == 0) {
        const u64 planeRows = layout.pitch != 0 ? layout.planeOffset / layout.pitch : 0;
        view.Set(State::ArrayPitch, static_cast<u32>(planeRows / 4));
    }
    if (isAlone ? extraPlane != 0 : plane.code == PlaneOfView::Chroma) {
        Halve(view, State::Width);
        Halve(view, State::Height);
    }
}

}  // namespace

SurfaceStateDescriptor DescribeTypedBuffer(u64 address, ddi::Format format, u64 firstElement,
                                           u32 elementCount) {
    SurfaceStateDescriptor view;
    if (elementCount == 0) return view;
    const u32 elementSize = SurfaceFormatOf(format).BytesPerElement();
    view.Set(State::Type, State::SurfaceType::Buffer);
    EncodeSurfaceStateFormat(view.dwords[State::Format.dword], format);
    view.Set(State::Pitch, elementSize - 1);
    view.Set(State::Address, address + elementSize * firstElement);
    EncodeBufferSurfaceSize(view, elementCount);
    return view;
}

SurfaceStateDescriptor WithCompression(SurfaceStateDescriptor view, const Resource& resource) {
    using Mode = State::AuxiliaryMode;
    const bool isLossless = resource.HasAuxiliary(AuxMask::Lossless);
    resource.AttachAuxiliary(view, isLossless ? Mode::LosslessCompression : Mode::Compression);
    base::Store<ClearChannels>(&view.dwords[State::ClearValue], 0,
                               ConvertClearColor(view.Get(State::Format), resource.ClearValue().channels));
    return view;
}

SurfaceStateDescriptor OfBlocks(SurfaceStateDescriptor view, const Resource& resource, ddi::Format format) {
    const siblings::SkmResourceInfo& layout = resource.Layout();
    const bool isVolume = view.Get(State::Type) == State::SurfaceType::Texture3D;
    const u32 mip = view.Get(State::FirstMip);
    Place place{.kind = Place::SubresourcePlacement,
                .arraySlice = isVolume ? 0 : view.Get(State::FirstSlice),
                .mip = mip,
                .cubeFace = Place::NoCubeFace};
    CallOutside([&] { layout.operations->QuerySubresourceOffset(&layout, &place); });

    // The GPU itself finds the mips in a tail, by their numbers counted from its start.
    const u32 tail = view.Get(State::MipTailStart);
    const bool isInTail = view.Get(State::TiledResourceMode) != 0 && mip >= tail;
    const u32 mipOfView = isInTail ? mip - tail : 0;
    if (isInTail) place.xOffset = place.yOffset = 0;
    BeginAt(view, layout, resource.GpuAddress() + place.tileOffset, place, format);
    view.Set(State::MipTailStart, isInTail ? 0 : State::NoMipTail);
    view.Set(State::FirstMip, mipOfView);
    view.Set(State::MipCount, 0);
    view.Set(State::MinLod, 0);

    const auto countBlocks = [&](State::Field size, u32 block) {
        const u32 texels = std::max((view.Get(size) + 1) >> mip, 1u);
        view.Set(size, (base::DivideUp(texels, block) << mipOfView) - 1);
    };
    const SurfaceFormat& blocks = SurfaceFormatOf(resource.Shape().format);
    countBlocks(State::Width, blocks.BlockWidth());
    countBlocks(State::Height, blocks.BlockHeight());
    if (isVolume) {
        countBlocks(State::Depth, 1);
        view.Set(State::ViewExtent, std::min(view.Get(State::ViewExtent), view.Get(State::Depth)));
    } else {
        view.Set(State::FirstSlice, 0);
    }
    return view;
}

SurfaceStateDescriptor OfVideoFormat(SurfaceStateDescriptor view, const Resource& resource,
                                     const PlaneOfView& plane) {
    const SurfaceFormat& format = SurfaceFormatOf(resource.Shape().format);
    // An element of a packed format holds two texels, which a view in an unpacked format shows as one.
    if (format.Is(SurfaceFormat::Packed) && !SurfaceFormatOf(plane.format).Is(SurfaceFormat::Packed))
        Halve(view, State::Width);
    if (format.planes != 0) EncodeViewSurfaceStatePlane(view, resource, plane);
    return view;
}

SurfaceStateDescriptor DescribeTextureTarget(const Resource& resource, ddi::Format format,
                                             ddi::ViewDimension dimension, const ddi::TextureTarget& target) {
    SurfaceStateDescriptor view = StartView(format, dimension);
    if (dimension == ViewDimension::Texture3D) {
        SetVolumeSlices(view, resource, target);
        return resource.ViewState() | view;
    }
    SetSlices(view, target.firstSlice, target.sliceCount);
    view = resource.ViewState() | view;
    if (dimension == ViewDimension::Texture1D) {
        view.Set(State::TiledResourceMode, 0);
        view.Set(State::MipTailStart, 0);
    }
    if (dimension != ViewDimension::Texture2D) return view;
    return OfVideoFormat(view, resource,
                         {.index = target.plane,
                          .code = target.plane == 1 ? PlaneOfView::Chroma : PlaneOfView::Luma,
                          .slice = target.firstSlice,
                          .format = format});
}

}  // namespace BRIVO
