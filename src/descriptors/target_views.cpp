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

// Cubes and one-dimensional textures are drawn to without their auxiliary surfaces.
void AttachAuxiliary(RenderTargetViewDescriptor& view, SurfaceStateDescriptor& surface,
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

SurfaceStateDescriptor DescribeTexture(const Resource& resource,
                                       const RenderTargetViewDescription& description,
                                       RenderTargetViewDescriptor& view) {
    constexpr u32 AllFaces = 0x3F;
    const ddi::TextureTarget& target = description.texture;
    SurfaceStateDescriptor surface =
        DescribeTextureTarget(resource, description.format, description.dimension, target);
    surface.Set(State::TargetMip, target.mip);
    surface.Set(State::IsArray, target.firstSlice != 0 || target.sliceCount != 0);
    if (description.dimension == ViewDimension::TextureCube) surface.Set(State::CubeFaces, AllFaces);
    if (description.dimension == ViewDimension::Texture2D ||
        description.dimension == ViewDimension::Texture3D)
        AttachAuxiliary(view, surface, resource);
    view.coversResource =
        target.mip == 0 && target.firstSlice == 0 && target.sliceCount == resource.Shape().depthOrArraySize;
    view.hasFastClear = resource.HasAuxiliary(AuxMask::FastClear);
    return surface;
}

RenderTargetViewDescriptor Describe(const RenderTargetViewDescription& description) {
    RenderTargetViewDescriptor view;
    const Resource* resource = ResourceOfView(description.resource);
    if (resource == nullptr) return view;
    view.resource = resource;
    SurfaceStateDescriptor surface =
        description.dimension == ViewDimension::Buffer
            ? DescribeTypedBuffer(resource->GpuAddress(), description.format, description.buffer.firstElement,
                                  description.buffer.elementCount)
            : DescribeTexture(*resource, description, view);
    if (!surface.IsNull())
        surface.Set(State::CacheControl, resource->CacheControl(MemoryUsage::RenderTarget));
    view.surface = surface.dwords;
    return view;
}

// --- Depth buffers ---

bool HasDepth(ViewDimension dimension) {
    return dimension == ViewDimension::Texture1D || dimension == ViewDimension::Texture2D ||
           dimension == ViewDimension::TextureCube;
}

// All fields of these commands that hold a size or a count hold one less.

CmdDepthBuffer EncodeDepthBuffer(const Resource& resource, const DepthStencilViewDescription& description) {
    const SurfaceStateDescriptor& texture = resource.ViewState();
    const Format format = description.format;
    const bool hasStencil = format != Format::D32_FLOAT && format != Format::D16_UNORM;
    const bool writesStencil =
        hasStencil && (description.flags & DepthStencilViewDescription::ReadOnlyStencil) == 0;
    const bool writesDepth = (description.flags & DepthStencilViewDescription::ReadOnlyDepth) == 0;
    // 1D textures count as 2D ones here.
    const u32 type = description.dimension == ViewDimension::TextureCube ? State::SurfaceType::Cube
                                                                         : State::SurfaceType::Texture2D;
    const u32 lastSlice = description.arraySize - 1;
    return {.body = {
                texture.Get(State::Pitch) | GetDepthBufferFormat(format) << 18 |
                    u32{resource.HasAuxiliary(AuxMask::HierarchicalDepth)} << 22 | u32{writesStencil} << 27 |
                    u32{writesDepth} << 28 | type << 29,
                texture.dwords[8],
                texture.dwords[9],
                description.mip | texture.Get(State::Width) << 4 | texture.Get(State::Height) << 18,
                resource.CacheControl(MemoryUsage::DepthBuffer) | (description.firstSlice & 0x7FF) << 10 |
                    lastSlice << 21,
                texture.Get(State::MipTailStart) << 26 | texture.Get(State::TiledResourceMode) << 30,
                texture.Get(State::ArrayPitch) | lastSlice << 21,
            }};
}

CmdStencilBuffer EncodeStencilBuffer(const Resource& resource) {
    if (!resource.Stencil()) return {};
    constexpr u32 Enable = 1u << 31;
    const SurfaceStateDescriptor& stencil = resource.StencilViewState();
    const u32 cacheControl = resource.CacheControl(MemoryUsage::StencilBuffer);
    return {.body = {Enable | stencil.Get(State::Pitch) | cacheControl << 22, stencil.dwords[8],
                     stencil.dwords[9], stencil.Get(State::ArrayPitch)}};
}

CmdHierDepthBuffer EncodeHierDepthBuffer(const Resource& resource) {
    if (!resource.HasAuxiliary(AuxMask::HierarchicalDepth)) return {};
    const siblings::SkmResourceInfo& layout = *resource.HierarchicalDepth().layout;
    const u32 cacheControl = resource.CacheControl(MemoryUsage::HierarchicalDepth);
    const u32 arrayPitch = CallOutside([&] { return layout.operations->GetArrayPitch(&layout); });
    const DataAddress address(resource.HierarchicalDepth().gpuAddress);
    return {.body = {static_cast<u32>(layout.pitch - 1) | cacheControl << 25, address.low, address.high,
                     arrayPitch / 4}};
}

// The stencil of a one-dimensional texture as a 2D texture.
SurfaceStateDescriptor DescribeStencilOfLine(const Resource& resource) {
    constexpr u32 StencilFormat = 0x143;
    const SurfaceStateDescriptor& stencil = resource.StencilViewState();
    SurfaceStateDescriptor surface;
    if (!resource.Stencil()) return surface;
    surface.Set(State::Type, State::SurfaceType::Texture2D);
    surface.Set(State::Format, StencilFormat);
    for (const State::Field field : {State::Width, State::Height})
        surface.Set(field, resource.ViewState().Get(field));
    for (const State::Field field : {State::Pitch, State::ArrayPitch}) surface.Set(field, stencil.Get(field));
    surface.SetAddress(resource.Stencil().gpuAddress);
    return surface;
}

DepthStencilViewDescriptor Describe(const DepthStencilViewDescription& description) {
    DepthStencilViewDescriptor view;
    const Resource* resource = ResourceOfView(description.resource);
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

void CreateRenderTargetView(Device&, const RenderTargetViewDescription* description, u64 slot) {
    const ViewDimension dimension = Require(description)->dimension;
    if (dimension < ViewDimension::Buffer || dimension > ViewDimension::TextureCube)
        throw Exception(E_INVALIDARG);
    WriteDescriptor(slot, Describe(*description));
}

void CreateDepthStencilView(Device&, const DepthStencilViewDescription* description, u64 slot) {
    if (HasDepth(Require(description)->dimension)) WriteDescriptor(slot, Describe(*description));
}

}  // namespace BRIVO
