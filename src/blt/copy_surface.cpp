#include "blt/copy_surface.h"

#include <cmath>

#include "blt/subresources.h"
#include "gpu/surface_formats.h"
#include "resources/view_state.h"

namespace BRIVO {

namespace {

using ddi::Format;
using State = SurfaceStateDescriptor;
using Plane = CopySurface::Plane;

// Copies do not read through a compression surface that has only fast clears: the barrier before the copy
// resolves those. But they write through it, as the copy may be the first use of a placed texture, whose
// compression surface still holds what another texture has left in that memory.
constexpr u32 ReadByCopies = AuxMask::MultisampleControl | AuxMask::Lossless;
constexpr u32 WrittenByCopies = AuxMask::Compressed;

constexpr Format UintFormatOf(u32 elementSize) {
    return elementSize == 1 ? Format::R8_UINT : elementSize == 2 ? Format::R16_UINT : Format::R32_UINT;
}

u32 ClearChannelAsInteger(f32 value) {
    constexpr f32 Limit = 0x1p31f;
    if (std::isnan(value)) return 0;
    return value >= Limit ? 0x7FFFFFFF : static_cast<u32>(static_cast<i32>(std::max(value, -Limit)));
}

// Whether the sampler must bypass its cache for this block format. None of the runtime's formats needs it.
bool NeedsCacheBypass(const CopyFormatRecord& format) {
    constexpr i32 LayoutCodes[] = {38, 40, 44, 45, 48};
    return format.properties.Get(CopyFormatRecord::IsCompressed) != 0 &&
           std::ranges::count(LayoutCodes, format.formatIndex) != 0;
}

bool IsDepthBufferOf16Bits(const Resource& texture) {
    const Format format = texture.Shape().format;
    return texture.Has(ddi::ResourceFlags::DepthStencil) &&
           (format == Format::R16_TYPELESS || format == Format::D16_UNORM);
}

// A stencil is compressed only if its own layout has room for a compression surface.
void AttachStencilCompression(State& state, const Resource& texture) {
    const ResourceAllocation& stencil = texture.Stencil();
    const u64 offset = GetAuxSurfaceOffset(*stencil.layout, AuxInside::Compression);
    if (offset == 0) return;
    state.dwords[State::AuxMode.dword] =
        DescribeAuxiliaryPitches(*stencil.layout) | CompressionModeOf(texture);
    state.Set(State::AuxAddress, stencil.gpuAddress + offset);
}

void TakeFormatOfPlane(CopySurface& side, const CopySurface& other) {
    constexpr u32 DepthWithStencil = 8;
    if (other.plane == Plane::Color) return;
    const bool hasAllPlanes = other.plane == Plane::Stencil ||
                              (other.plane == Plane::Depth && side.elementSize == DepthWithStencil) ||
                              SurfaceFormatOf(side.format).planes != 0;
    if (!side.IsTexture() && hasAllPlanes) side.elementSize = other.elementSize;
    if (other.plane != Plane::Video || hasAllPlanes) side.format = other.format;
}

}  // namespace

u32 PlaneCountOf(const Resource& texture) {
    return texture.Stencil() ? 2 : std::max<u32>(SurfaceFormatOf(texture.Shape().format).planes, 1);
}

// Copies of tiles have no auxiliary surface, and the tiles of a reserved resource may hold what another one
// has written.
bool IsDepthCopiedAlone(const Resource& texture) {
    return texture.IsReserved() || SurfaceFormatOf(texture.Shape().format).family == Format::R24G8_TYPELESS;
}

[[gnu::flatten]] CopySurface::CopySurface(const Resource& buffer, u64 firstByte,
                                          const ddi::Footprint& footprint)
    : state(DescribeRows(buffer.GpuAddress() + firstByte, GpuFormat::None, 1, 1, footprint.rowPitch,
                         CacheControlOf(buffer.Layout()))),
      resource(&buffer),
      layout(&buffer.Layout()),
      format(footprint.format),
      elementSize(SurfaceFormatOf(format).bits / 8u),
      offset(firstByte),
      rowPitch(footprint.rowPitch),
      slicePitch(footprint.slicePitch) {
    RequireBufferRange(buffer, offset, 0);
    SetExtent(footprint.width, footprint.height, footprint.depth);
    isTiledVolume = HasTileWalkTiling(*layout, footprint.depth);
}

[[gnu::flatten]] CopySurface::CopySurface(const Resource& texture, u32 index)
    : resource(&texture), layout(&texture.Layout()), format(texture.Shape().format), subresource(index) {
    if (texture.IsBuffer()) {
        if (subresource != 0) throw Exception(E_INVALIDARG);
        const auto size = static_cast<u32>(std::min<u64>(texture.Shape().width, ~0u));
        *this = CopySurface(texture, 0, {Format::R8_UINT, size, 1, 1, size, 0});
        return;
    }
    const u32 mips = layout->highestMip + 1, slices = ArraySizeOf(*layout);
    mip = subresource % mips;
    slice = subresource / mips % slices;
    ChoosePlane(subresource / mips / slices);
    isTiledVolume = state.Get(State::TiledResourceMode) != 0 && HasTileWalkTiling(*layout);

    // Chroma that shares its memory with luma has half the width and height, and elements of twice the size.
    const bool isHalved = layoutPlane > 1 && SurfaceFormatOf(format).planes == 2;
    elementSize = layout->bitsPerElement / 8 << isHalved;
    if (plane != Plane::Color) format = UintFormatOf(elementSize);
    const auto ofMip = [&](u64 size) { return std::max(static_cast<u32>(size) >> mip >> isHalved, 1u); };
    SetExtent(ofMip(layout->width), ofMip(layout->height), ofMip(layout->depth));
}

void CopySurface::ChoosePlane(u32 index) {
    if (index != 0 && index >= PlaneCountOf(*resource)) throw Exception(E_INVALIDARG);
    if (HasDepthOrStencil(*resource)) {
        plane = index == 0 ? Plane::Depth : Plane::Stencil;
    } else if (SurfaceFormatOf(format).planes != 0) {
        plane = Plane::Video;
        if (resource->ExtraPlaneCount() == 0) layoutPlane = static_cast<u8>(index + 1);
    }
    if (index == 0 || layoutPlane != 0) {
        state = DescribeSurface(*resource, GpuFormat::None);
        return;
    }
    const ResourceAllocation& surface =
        plane == Plane::Stencil ? resource->Stencil() : resource->ExtraPlane(index - 1);
    layout = surface.layout;
    state = DescribeSurface(*resource, surface, GpuFormat::None);
}

void CopySurface::SetExtent(u32 texelsAcross, u32 texelsDown, u32 slices) {
    CopyFormatRecord record;
    MergeFormatTableBits(format, record);
    state.Put(State::CacheBypass, NeedsCacheBypass(record));
    blockWidth = record.properties.Get(CopyFormatRecord::BlockWidth);
    blockHeight = record.properties.Get(CopyFormatRecord::BlockHeight);
    width = BlocksUpTo(texelsAcross, blockWidth);
    height = BlocksUpTo(texelsDown, blockHeight);
    depth = std::max(slices, 1u);
}

void CopySurface::AttachAuxiliary(CopyRole role) {
    if (resource->Auxiliaries() == 0 || layout != &resource->Layout()) return;
    const f32(&clearValue)[4] = resource->ClearValue().channels;
    if (resource->HasAuxiliary(role == CopyRole::Destination ? WrittenByCopies : ReadByCopies)) {
        if (role == CopyRole::Destination && IsDepthBufferOf16Bits(*resource)) return;
        resource->AttachAuxiliary(state, CompressionModeOf(*resource));
        for (u32 i = 0; i < 4; ++i)
            state.dwords[State::ClearValue + i] = ClearChannelAsInteger(clearValue[i]);
    } else if (role == CopyRole::Source && resource->HasAuxiliary(AuxMask::HierarchicalDepth) &&
               Samples() == 1 && !IsDepthCopiedAlone(*resource)) {
        resource->AttachAuxiliary(state, State::AuxiliaryMode::HierarchicalDepth);
        state.dwords[State::ClearValue] = std::bit_cast<u32>(clearValue[0]);
    }
}

void CopySurface::AttachAuxiliaryOfWholeSource() {
    if (plane != Plane::Stencil) return AttachAuxiliary(CopyRole::Source);
    if (resource->HasAuxiliary(ReadByCopies)) AttachStencilCompression(state, *resource);
}

void MatchFormats(CopySurface& destination, CopySurface& source) {
    TakeFormatOfPlane(destination, source);
    TakeFormatOfPlane(source, destination);
    if (source.elementSize == 0 || source.elementSize != destination.elementSize ||
        source.Samples() != destination.Samples()) {
        throw Exception(E_INVALIDARG);
    }
}

}  // namespace BRIVO
