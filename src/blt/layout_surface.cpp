#include "blt/layout_surface.h"

#include "gpu/surface_formats.h"
#include "resources/view_state.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;
using siblings::SkmResourceType;

// Completes a surface state for all mips and slices. `texture` has the fields that are the same in every view
// of the texture.
State Complete(const State& texture, const SkmResourceInfo& layout, GpuFormat format) {
    constexpr u8 TileModes[] = {2, 3, 1, 0, 3, 1};  // by TilingKind
    const bool isVolume = layout.resourceType == SkmResourceType::Texture3D;
    const u32 lastSlice = std::max(isVolume ? layout.depth : layout.arraySize, 1u) - 1;

    State surface = texture;
    // The faces of cubes are slices.
    const u32 type = GetLayoutSurfaceType(layout);
    surface.Put(State::Type,
                type <= State::SurfaceType::Texture3D ? type : u32{State::SurfaceType::Texture2D});
    SetSurfaceStateFormatCode(surface.dwords[0], format);
    surface.Put(State::IsArray, !isVolume && lastSlice != 0);
    surface.Set(State::TileMode, TileModes[GetTilingKind(layout)]);
    surface.Set(State::CacheControl, CacheControlOf(layout));
    surface.Set(State::Depth, lastSlice);
    surface.Put(State::ViewExtent, lastSlice);
    surface.Put(State::MipCount, layout.highestMip);
    surface.Put(State::ChannelSelects, BltSurfaceStateTemplate.Get(State::ChannelSelects));
    return surface;
}

}  // namespace

u32 GetLayoutSurfaceType(const SkmResourceInfo& layout) {
    switch (layout.resourceType) {
        case SkmResourceType::None:
        case SkmResourceType::Texture1D:
            return State::SurfaceType::Texture1D;
        case SkmResourceType::Texture3D:
            return State::SurfaceType::Texture3D;
        case SkmResourceType::TextureCube:
            return State::SurfaceType::Cube;
        case SkmResourceType::Buffer:
            return State::SurfaceType::Buffer;
        default:
            return State::SurfaceType::Texture2D;
    }
}

u32 CacheControlOf(const SkmResourceInfo& layout) {
    u32 value = 0;
    value = *CallOutside([&] {
        return layout.client->operations->GetLayoutMemoryObjectControl(layout.client, &value, &layout);
    });
    return (value & 0x7E) | (layout.video != 0 ? 1 : 0);
}

GpuFormat AskForGpuFormat(const SkmResourceInfo& layout, u32 layoutCode) {
    siblings::SkmClient* client = layout.client;
    return GpuFormat{CallOutside([&] { return client->operations->GetSurfaceFormat(client, layoutCode); })};
}

GpuFormat GetTargetFormat(const Resource& texture, ddi::Format format) {
    // The GPU cannot draw in this extended-range format, so its bits are accessed as plain UNORM.
    if (format == ddi::Format::R10G10B10_XR_BIAS_A2_UNORM) format = ddi::Format::R10G10B10A2_UNORM;
    return AskForGpuFormat(texture.Layout(), static_cast<u32>(SurfaceFormatOf(format).layoutCode));
}

State DescribeSurface(const Resource& texture, GpuFormat format) {
    return Complete(texture.ViewState(), texture.Layout(), format);
}

State DescribeSurface(const Resource& texture, const ResourceAllocation& surface, GpuFormat format) {
    if (&surface == &texture.Stencil()) return Complete(texture.StencilViewState(), *surface.layout, format);
    return Complete(EncodeViewSurfaceStateLayout(*surface.layout, surface.gpuAddress, 0), *surface.layout,
                    format);
}

}  // namespace BRIVO
