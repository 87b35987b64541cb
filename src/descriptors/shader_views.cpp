#include "descriptors/shader_views.h"

#include <algorithm>

#include "base/table.h"
#include "core/adapter.h"
#include "ddi/format.h"
#include "descriptors/view_parts.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;
using ddi::BufferViewFlags;
using ddi::Format;
using ddi::ResourceFlags;
using ddi::ShaderResourceViewDescription;
using ddi::UnorderedAccessViewDescription;
using ddi::ViewDimension;

// --- Channels ---

constexpr State::Field Channel(u32 number) {
    return {State::ChannelSelects.dword, static_cast<u8>(25 - 3 * number), 3};
}

u32 ChannelsOf(u32 componentMapping) {
    constexpr u32 InOrder = 0 | 1 << 3 | 2 << 6 | 3 << 9;
    static constexpr u8 Sources[] = {SelectRed,  SelectGreen, SelectBlue, SelectAlpha,
                                     SelectZero, SelectOne,   SelectZero, SelectZero};
    if ((componentMapping & 0xFFF) == InOrder) return ChannelsInOrder;
    u32 channels = 0;
    for (u32 i = 0; i < 4; ++i) channels = channels << 3 | Sources[componentMapping >> 3 * i & 7];
    return channels;
}

// Channels that the view's format lacks read as their defaults. Some GPUs need that written into the view.
void ApplyDefaultChannelSelects(SurfaceStateDescriptor& view, const Device& device) {
    if (!device.switches.selectsMissingChannels) return;
    const std::array<ChannelSelect, 4> defaults = GetDefaultChannelSelect(view.Get(State::Format));
    for (u32 i = 0; i < 4; ++i) {
        if (view.Get(Channel(i)) == SelectRed + i && defaults[i] <= SelectOne)
            view.Set(Channel(i), defaults[i]);
    }
}

// Shaders read the stencil as green; in its own surface it is red.
void SelectStencil(SurfaceStateDescriptor& view) {
    for (u32 i = 0; i < 4; ++i) {
        const u32 select = view.Get(Channel(i));
        if (select == SelectGreen) view.Set(Channel(i), SelectRed);
        if (select == SelectRed) view.Set(Channel(i), SelectZero);
    }
}

// --- Caches ---

// Sets the cache control in a view of a buffer. Textures have it in their view state already.
void EncodeSrvMemoryObjectControl(SurfaceStateDescriptor& view, const Resource& resource) {
    view.Set(State::CacheControl, resource.CacheControl(MemoryUsage::Texture));
}

void EncodeUavMemoryObjectControl(SurfaceStateDescriptor& view, const Resource& resource) {
    const bool isMapped = (resource.Layout().flags1 & siblings::SkmFlags1::MappedByModule) != 0;
    const MemoryUsage usage = isMapped ? MemoryUsage::MappedUnorderedAccess : MemoryUsage::UnorderedAccess;
    view.Set(State::CacheControl, resource.CacheControl(usage));
}

// Some GPUs must bypass the texture cache to read certain block formats.
void EncodeCacheBypass(SurfaceStateDescriptor& view, const Device& device, Format format) {
    constexpr Format Formats[] = {Format::BC2_UNORM, Format::BC3_UNORM, Format::BC5_UNORM, Format::BC5_SNORM,
                                  Format::BC7_UNORM};
    if (device.switches.textureCacheBypass) view.Set(State::CacheBypass, base::Contains(Formats, format));
}

// --- Buffers ---

template <class Range>
SurfaceStateDescriptor DescribeBuffer(const Resource& resource, Format format, const Range& range) {
    const u64 address = resource.GpuAddress();
    const u64 step = (range.flags & BufferViewFlags::Raw) != 0 ? sizeof(u32) : range.stride;
    if (step == 0) return DescribeTypedBuffer(address, format, range.firstElement, range.elementCount);
    return DescribeRawBuffer(address + step * range.firstElement, step * range.elementCount);
}

SurfaceStateDescriptor EncodeBufferSrvSurfaceState(const Device& device, const Resource& resource,
                                                   const ShaderResourceViewDescription& description) {
    SurfaceStateDescriptor view = DescribeBuffer(resource, description.format, description.buffer);
    if (view.IsNull()) return view;
    view.Set(State::ChannelSelects, ChannelsOf(description.componentMapping));
    ApplyDefaultChannelSelects(view, device);
    EncodeSrvMemoryObjectControl(view, resource);
    EncodeTiledResourceMode(view, resource);
    return view;
}

// --- Shader resource views of textures ---

u32 MinLodCode(f32 lod) {
    constexpr f32 Max = 14, HalfStep = 1.0f / 512;
    return lod > 0 ? static_cast<u32>((std::min(lod, Max) + HalfStep) * 256) : 0;
}

// The number of mips or slices in a view. `count` may be `ddi::AllFromFirst`.
[[gnu::always_inline]] inline u32 CountOf(u32 count, u32 first, u32 total) {
    if (count == ddi::AllFromFirst) [[unlikely]]
        return total - first;
    return count;
}

template <class Range>
[[gnu::always_inline]] inline void SetMips(SurfaceStateDescriptor& view, const Range& range,
                                           const ResourceShape& shape) {
    view.Put(State::FirstMip, range.firstMip);
    view.Put(State::MipCount, CountOf(range.mipCount, range.firstMip, shape.mipCount) - 1);
    view.Put(State::MinLod, MinLodCode(range.minLod));
}

[[gnu::always_inline]] inline u32 CubeCountOf(const ShaderResourceViewDescription& description,
                                              const ResourceShape& shape) {
    if (description.cube.cubeCount == ddi::AllFromFirst) [[unlikely]]
        return (shape.depthOrArraySize - description.cube.firstFace) / 6;
    return description.cube.cubeCount;
}

// Describes what a view shows of a texture, or of its stencil. If the texture `HasPlainViews`, the result is
// the complete view.
[[gnu::always_inline]] inline SurfaceStateDescriptor EncodeSrvMipAndArrayFields(
    const SurfaceStateDescriptor& texture, const ResourceShape& shape,
    const ShaderResourceViewDescription& description) {
    SurfaceStateDescriptor view =
        StartView(description.format, description.dimension, ChannelsOf(description.componentMapping));
    switch (description.dimension) {
        case ViewDimension::Texture1D:
            SetMips(view, description.texture1D, shape);
            SetSlices(view, description.texture1D.firstSlice,
                      CountOf(description.texture1D.arraySize, description.texture1D.firstSlice,
                              shape.depthOrArraySize));
            break;
        case ViewDimension::Texture2D:
            SetMips(view, description.texture2D, shape);
            SetSlices(view, description.texture2D.firstSlice,
                      CountOf(description.texture2D.arraySize, description.texture2D.firstSlice,
                              shape.depthOrArraySize));
            break;
        case ViewDimension::Texture3D:
            SetMips(view, description.texture3D, shape);
            view.Put(State::ViewExtent, texture.Get(State::Depth));
            break;
        case ViewDimension::TextureCube:
            SetMips(view, description.cube, shape);
            SetSlices(view, description.cube.firstFace, CubeCountOf(description, shape));
            view.Put(State::CubeFaces, AllCubeFaces);
            break;
        default:
            break;
    }
    return texture | view;
}

bool IsDepthStencil(const Resource& resource) {
    return resource.Has(ResourceFlags::DepthStencil) || resource.HasStencilFormat();
}

SurfaceStateDescriptor WithAuxiliary(SurfaceStateDescriptor view, const Resource& resource) {
    const bool isMultisampled = view.Get(State::SampleCount) != 0;
    if (resource.HasAuxiliary(AuxMask::HierarchicalDepth) && !isMultisampled) {
        resource.AttachAuxiliary(view, State::AuxiliaryMode::HierarchicalDepth);
        view.dwords[State::ClearValue] = std::bit_cast<u32>(resource.ClearValue().channels[0]);
        return view;
    }
    const bool isReadCompressed = resource.HasAuxiliary(AuxMask::MultisampleControl | AuxMask::Lossless);
    return isReadCompressed ? WithCompression(view, resource) : view;
}

// If the planes of a texture share an allocation, the format of the view selects the plane.
PlaneOfView::Code PlaneOfFormat(Format format) {
    if (SurfaceFormatOf(format).components == 2) return PlaneOfView::Chroma;
    return format == Format::R8_UNORM || format == Format::R8_UINT ? PlaneOfView::Luma : PlaneOfView::Both;
}

SurfaceStateDescriptor EncodeTextureSrvSurfaceState(const Device& device, const Resource& resource,
                                                    const ShaderResourceViewDescription& description) {
    const Format format = description.format;
    const bool readsDepthOfPair = format == Format::R32_FLOAT_X8X24_TYPELESS;
    SurfaceStateDescriptor view =
        EncodeSrvMipAndArrayFields(resource.ViewState(), resource.Shape(), description);
    if (readsDepthOfPair && IsDepthStencil(resource)) view.Set(State::Format, GpuFormat::R32_FLOAT);
    ApplyDefaultChannelSelects(view, device);
    EncodeCacheBypass(view, device, format);
    if (ShowsBlocks(resource, format)) return OfBlocks(view, resource, format);
    if (resource.Auxiliaries() != 0) view = WithAuxiliary(view, resource);
    if (description.dimension != ViewDimension::Texture2D) return view;
    return OfVideoFormat(view, resource,
                         {.index = description.texture2D.plane,
                          .code = PlaneOfFormat(description.format),
                          .slice = description.texture2D.firstSlice,
                          .format = description.format});
}

bool ReadsStencil(const Resource& resource, Format format) {
    return (format == Format::X24_TYPELESS_G8_UINT || format == Format::X32_TYPELESS_G8X24_UINT) &&
           IsDepthStencil(resource);
}

SurfaceStateDescriptor DescribeStencilSrv(const Resource& resource,
                                          const ShaderResourceViewDescription& description) {
    if (!resource.Stencil()) return {};
    SurfaceStateDescriptor view =
        EncodeSrvMipAndArrayFields(resource.StencilViewState(), resource.Shape(), description);
    view.Set(State::Format, GpuFormat::R8_UINT);
    view.Set(State::MultisampledStorage, 1);
    SelectStencil(view);
    return view;
}

// Out of line, so that the usual view needs few registers.
[[gnu::noinline]] SurfaceStateDescriptor DescribeUnusual(const Device& device, const Resource* resource,
                                                         const ShaderResourceViewDescription& description) {
    if (description.dimension == ViewDimension::AccelerationStructure)
        return DescribeRawBuffer(description.accelerationStructure.address, 1);
    if (resource == nullptr) return NullSurfaceStates.front();
    if (description.dimension == ViewDimension::Buffer)
        return EncodeBufferSrvSurfaceState(device, *resource, description);
    if (ReadsStencil(*resource, description.format)) return DescribeStencilSrv(*resource, description);
    return EncodeTextureSrvSurfaceState(device, *resource, description);
}

// --- Unordered access views ---

SurfaceStateDescriptor EncodeBufferUavSurfaceState(const Resource& resource,
                                                   const UnorderedAccessViewDescription& description) {
    auto range = description.buffer;
    const bool isTyped = (range.flags & BufferViewFlags::Raw) == 0 && range.stride == 0;
    if (isTyped) range.elementCount = std::max(range.elementCount, 1u);
    SurfaceStateDescriptor view = DescribeBuffer(resource, description.format, range);
    if (view.IsNull()) return view;
    if (const Resource* counter = ObjectIfCreated<const Resource>(range.counter)) {
        view.Set(State::AuxMode, State::AuxiliaryMode::Counter);
        view.Set(State::AuxAddress, counter->GpuAddress() + range.counterOffset);
    }
    EncodeUavMemoryObjectControl(view, resource);
    EncodeTiledResourceMode(view, resource);
    return view;
}

SurfaceStateDescriptor EncodeTextureUavSurfaceState(const Device& device, const Resource& resource,
                                                    const UnorderedAccessViewDescription& description) {
    const ddi::TextureTarget& target = description.texture;
    SurfaceStateDescriptor view =
        DescribeTextureTarget(resource, description.format, description.dimension, target);
    view.Set(State::FirstMip, target.mip);
    if (ShowsBlocks(resource, description.format)) view = OfBlocks(view, resource, description.format);
    EncodeCacheBypass(view, device, description.format);
    EncodeUavMemoryObjectControl(view, resource);
    const bool isVolume = description.dimension == ViewDimension::Texture3D;
    if (isVolume && target.mip == 0 && device.switches.cutsVolumesToView)
        view.Set(State::Depth, view.Get(State::ViewExtent));
    return view;
}

SurfaceStateDescriptor DescribeFeedback(const Resource& resource) {
    const ResourceShape& shape = resource.Shape();
    SurfaceStateDescriptor view = StartView(shape.format, ViewDimension::Texture2D);
    SetSlices(view, 0, shape.depthOrArraySize);
    view.Set(State::MipCount, shape.mipCount - 1u);
    view = resource.ViewState() | view;
    EncodeUavMemoryObjectControl(view, resource);
    return view;
}

}  // namespace

void CreateShaderResourceView(Device& device, const ShaderResourceViewDescription* description, u64 slot) {
    const Resource* resource = ObjectIfCreated<const Resource>(Require(description)->resource);
    if (resource != nullptr && resource->HasPlainViews(description->format)) {
        WriteDescriptor(slot,
                        EncodeSrvMipAndArrayFields(resource->ViewState(), resource->Shape(), *description));
    } else {
        WriteDescriptor(slot, DescribeUnusual(device, resource, *description));
    }
}

void CreateConstantBufferView(Device& device, const ddi::ConstantBufferViewDescription* description,
                              u64 slot) {
    SurfaceStateDescriptor view;
    if (Require(description)->address != 0) view = DescribeRawBuffer(description->address, description->size);
    if (!view.IsNull()) {
        const CacheControl& caches = device.adapter.layoutModule.Caches();
        view.Set(State::CacheControl, caches[MemoryUsage::ConstantBuffer]);
    }
    WriteDescriptor(slot, view);
}

void CreateUnorderedAccessView(Device& device, const UnorderedAccessViewDescription* description, u64 slot) {
    const Resource* resource = ObjectIfCreated<const Resource>(Require(description)->resource);
    if (resource == nullptr) {
        WriteDescriptor(slot, SurfaceStateDescriptor());
    } else if (description->dimension == ViewDimension::Buffer) {
        WriteDescriptor(slot, EncodeBufferUavSurfaceState(*resource, *description));
    } else {
        WriteDescriptor(slot, EncodeTextureUavSurfaceState(device, *resource, *description));
    }
}

void CreateSamplerFeedbackUnorderedAccessView(Device&, const HandleRecord*, const HandleRecord* feedback,
                                              u64 slot) {
    const Resource* resource = ObjectIfCreated<const Resource>(Require(feedback));
    WriteDescriptor(slot, resource != nullptr ? DescribeFeedback(*resource) : SurfaceStateDescriptor());
}

}  // namespace BRIVO
