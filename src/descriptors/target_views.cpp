#include "descriptors/target_views.h"

#include "ddi/format.h"
#include "descriptors/target_descriptors.h"
#include "descriptors/view_parts.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;
using ddi::DepthStencilViewDescription;
using ddi::Format;
using ddi::RenderTargetViewDescription;
using ddi::ViewDimension;

// --- Render targets ---

void EncodeViewSurfaceStateAux(RenderTargetViewDescriptor& view, SurfaceStateDescriptor& surface,
                               const Resource& resource) {
    if (resource.HasAuxiliary(AuxMask::Compressed)) {
        surface = WithCompression(surface, resource);
        view.auxStateAddress = resource.AuxStateAddress();
    }
    if (resource.HasAuxiliary(AuxMask::HierarchicalDepth)) {
        surface.dwords[State::ClearValue] = std::bit_cast<u32>(resource.ClearValue().channels[0]);
        view.auxStateAddress = 0;
    }
}

// Adds the mip to the surface state, which has the slices already, and finds out whether the view covers the
// resource.
void EncodeViewSurfaceStateArray(RenderTargetViewDescriptor& view, SurfaceStateDescriptor& surface,
                                 const Resource& resource, const ddi::TextureTarget& target) {
    surface.Set(State::TargetMip, target.mip);
    surface.Set(State::IsArray, target.firstSlice != 0 || target.sliceCount != 0);
    // The surface state has the slice count of a volume, clamped to its depth.
    const bool isVolume = surface.Get(State::Type) == State::SurfaceType::Texture3D;
    const u32 sliceCount = isVolume ? surface.Get(State::ViewExtent) + 1 : target.sliceCount;
    view.coversResource =
        target.mip == 0 && target.firstSlice == 0 && sliceCount == resource.Shape().depthOrArraySize;
}

void EncodeViewSurfaceState(SurfaceStateDescriptor& surface, const Resource& resource) {
    surface.Set(State::CacheControl, resource.CacheControl(MemoryUsage::RenderTarget));
}

FastClears FastClearsOf(const Resource& resource, Format viewFormat) {
    const Format cleared = resource.FastClearFormat();
    if (cleared == Format::Unknown) return FastClears::None;
    return cleared == viewFormat ? FastClears::ThroughView : FastClears::ThroughOtherFormats;
}

SurfaceStateDescriptor DescribeTextureRtv(const Resource& resource,
                                          const RenderTargetViewDescription& description,
                                          RenderTargetViewDescriptor& view) {
    const ViewDimension dimension = description.dimension;
    SurfaceStateDescriptor surface =
        DescribeTextureTarget(resource, description.format, dimension, description.texture);
    EncodeViewSurfaceState(surface, resource);
    EncodeViewSurfaceStateArray(view, surface, resource, description.texture);
    view.fastClears = FastClearsOf(resource, description.format);
    if (dimension == ViewDimension::TextureCube) surface.Set(State::CubeFaces, AllCubeFaces);
    // Cubes and one-dimensional textures are drawn to without their auxiliary surfaces.
    if (dimension == ViewDimension::Texture2D || dimension == ViewDimension::Texture3D)
        EncodeViewSurfaceStateAux(view, surface, resource);
    return surface;
}

SurfaceStateDescriptor DescribeBufferRtv(const Resource& resource,
                                         const RenderTargetViewDescription& description) {
    SurfaceStateDescriptor surface =
        DescribeTypedBuffer(resource.GpuAddress(), description.format, description.buffer.firstElement,
                            description.buffer.elementCount);
    if (surface.IsNull()) return surface;
    EncodeViewSurfaceState(surface, resource);
    EncodeTiledResourceMode(surface, resource);
    return surface;
}

RenderTargetViewDescriptor Describe(const RenderTargetViewDescription& description) {
    RenderTargetViewDescriptor view;
    const Resource* resource = ObjectIfCreated<const Resource>(description.resource);
    if (resource == nullptr) return view;
    view.resource = resource;
    const SurfaceStateDescriptor surface = description.dimension == ViewDimension::Buffer
                                               ? DescribeBufferRtv(*resource, description)
                                               : DescribeTextureRtv(*resource, description, view);
    view.surface = surface.dwords;
    return view;
}

// --- Depth buffers ---

bool HasDepth(ViewDimension dimension) {
    return dimension == ViewDimension::Texture1D || dimension == ViewDimension::Texture2D ||
           dimension == ViewDimension::TextureCube;
}

CmdDepthBuffer EncodeDepthBuffer(const Resource& resource, const DepthStencilViewDescription& description) {
    using Cmd = CmdDepthBuffer;
    const Format format = description.format;
    const bool hasStencil = format != Format::D32_FLOAT && format != Format::D16_UNORM;
    const bool writesStencil =
        hasStencil && (description.flags & DepthStencilViewDescription::ReadOnlyStencil) == 0;
    const bool writesDepth = (description.flags & DepthStencilViewDescription::ReadOnlyDepth) == 0;
    const bool isCube = description.dimension == ViewDimension::TextureCube;
    const u32 lastSlice = description.arraySize - 1;

    Cmd depth = DescribeDepthSurface(resource, format);
    // One-dimensional textures count as two-dimensional.
    depth.Put(Cmd::Type, isCube ? Cmd::SurfaceType::Cube : Cmd::SurfaceType::Texture2D);
    depth.Put(Cmd::WritesDepth, writesDepth);
    depth.Put(Cmd::WritesStencil, writesStencil);
    depth.Put(Cmd::CacheControl, resource.CacheControl(MemoryUsage::DepthBuffer));
    depth.Put(Cmd::Mip, description.mip);
    depth.Put(Cmd::FirstSlice, description.firstSlice);
    depth.Put(Cmd::Depth, lastSlice);
    depth.Put(Cmd::ViewExtent, lastSlice);
    return depth;
}

CmdStencilBuffer EncodeStencilBuffer(const Resource& resource) {
    if (!resource.Stencil()) return {};
    const SurfaceStateDescriptor& stencil = resource.StencilViewState();
    CmdStencilBuffer command;
    command.Put(CmdStencilBuffer::IsEnabled, true);
    command.Put(CmdStencilBuffer::CacheControl, resource.CacheControl(MemoryUsage::StencilBuffer));
    command.Put(CmdStencilBuffer::Address, stencil.Get(State::Address));
    command.Put(CmdStencilBuffer::Pitch, stencil.Get(State::Pitch));
    command.Put(CmdStencilBuffer::ArrayPitch, stencil.Get(State::ArrayPitch));
    return command;
}

// The stencil of a one-dimensional texture as a 2D texture.
SurfaceStateDescriptor DescribeStencilOfLine(const Resource& resource) {
    const SurfaceStateDescriptor& stencil = resource.StencilViewState();
    SurfaceStateDescriptor surface;
    if (!resource.Stencil()) return surface;
    surface.Set(State::Type, State::SurfaceType::Texture2D);
    surface.Set(State::Format, GpuFormat::R8_UINT);
    for (const auto field : {State::Width, State::Height})
        surface.Set(field, resource.ViewState().Get(field));
    for (const auto field : {State::Pitch, State::ArrayPitch}) surface.Set(field, stencil.Get(field));
    surface.Set(State::Address, resource.Stencil().gpuAddress);
    return surface;
}

DepthStencilViewDescriptor Describe(const DepthStencilViewDescription& description) {
    DepthStencilViewDescriptor view;
    const Resource* resource = ObjectIfCreated<const Resource>(description.resource);
    if (resource == nullptr) return view;
    const ResourceShape& shape = resource->Shape();
    view.depth = EncodeDepthBuffer(*resource, description);
    view.stencil = EncodeStencilBuffer(*resource);
    view.hierarchicalDepth = EncodeHierDepthBuffer(*resource);
    if (description.dimension == ViewDimension::Texture1D)
        view.surface = DescribeStencilOfLine(*resource).dwords;
    view.resource = resource;
    view.clearValue = resource->ClearValue();
    view.sampleCount = resource->Layout().sampleCount;
    view.coversResource = shape.mipCount == 1 && description.mip == 0 && description.firstSlice == 0 &&
                          description.arraySize == shape.depthOrArraySize;
    return view;
}

}  // namespace

CmdDepthBuffer DescribeDepthSurface(const Resource& resource, Format format) {
    using Cmd = CmdDepthBuffer;
    const SurfaceStateDescriptor& texture = resource.ViewState();
    Cmd depth;
    depth.Put(Cmd::Format, GetDepthBufferFormat(format));
    depth.Put(Cmd::HasHierarchicalDepth, resource.HasAuxiliary(AuxMask::HierarchicalDepth));
    depth.Put(Cmd::Address, texture.Get(State::Address));
    depth.Put(Cmd::Width, texture.Get(State::Width));
    depth.Put(Cmd::Height, texture.Get(State::Height));
    depth.Put(Cmd::Pitch, texture.Get(State::Pitch));
    depth.Put(Cmd::ArrayPitch, texture.Get(State::ArrayPitch));
    depth.Put(Cmd::MipTailStart, texture.Get(State::MipTailStart));
    depth.Put(Cmd::TiledResourceMode, texture.Get(State::TiledResourceMode));
    return depth;
}

CmdHierDepthBuffer EncodeHierDepthBuffer(const Resource& resource) {
    if (!resource.HasAuxiliary(AuxMask::HierarchicalDepth)) return {};
    const siblings::SkmResourceInfo& layout = *resource.HierarchicalDepth().layout;
    const u32 arrayPitch = CallOutside([&] { return layout.operations->GetArrayPitch(&layout); });
    CmdHierDepthBuffer command;
    command.Put(CmdHierDepthBuffer::CacheControl, resource.CacheControl(MemoryUsage::HierarchicalDepth));
    command.Put(CmdHierDepthBuffer::Address, resource.HierarchicalDepth().gpuAddress);
    command.Put(CmdHierDepthBuffer::Pitch, static_cast<u32>(layout.pitch - 1));
    command.Put(CmdHierDepthBuffer::ArrayPitch, arrayPitch / 4);
    return command;
}

void CreateRenderTargetView(Device&, const RenderTargetViewDescription* description, u64 slot) {
    const ViewDimension dimension = Require(description)->dimension;
    if (dimension < ViewDimension::Buffer || dimension > ViewDimension::TextureCube)
        throw Exception(E_INVALIDARG);
    WriteDescriptor(slot, Describe(*description));
}

void CreateDepthStencilView(Device&, const DepthStencilViewDescription* description, u64 slot) {
    if (slot == 0) throw Exception(E_INVALIDARG);
    if (HasDepth(Require(description)->dimension)) WriteDescriptor(slot, Describe(*description));
}

}  // namespace BRIVO
