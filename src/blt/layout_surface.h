#pragma once

#include "gpu/gpu_format.h"
#include "resources/resource.h"

// The surface states through which built-in operations access resources, without a view of the application's.

namespace BRIVO {

// The GPU's formats for elements of which only the size matters.
struct RawFormat {
    static constexpr auto Bits8 = GpuFormat::R8_UINT, Bits16 = GpuFormat::R16_UINT,
                          Bits32 = GpuFormat::R32_UINT, Bits64 = GpuFormat::R32G32_UINT,
                          Bits128 = GpuFormat::R32G32B32A32_UINT;

    static constexpr GpuFormat OfSize(u32 bytes) {
        return bytes == 1    ? Bits8
               : bytes == 2  ? Bits16
               : bytes == 8  ? Bits64
               : bytes == 16 ? Bits128
                             : Bits32;
    }
};

// The default fields of surface states for built-in operations (InitSurfaceStateDefaults).
inline constexpr SurfaceStateDescriptor BltSurfaceStateTemplate;

// Sets a format from the memory-layout module. Some of its codes have one bit more than the field.
inline void SetSurfaceStateFormatCode(u32& dword0, GpuFormat format) {
    constexpr Field Extension{0, 27, 1};
    constexpr u32 ExtensionBitOfCode = 12;
    const auto code = static_cast<u32>(format);
    dword0 =
        Extension.Replace(SurfaceStateDescriptor::Format.Replace(dword0, code), code >> ExtensionBitOfCode);
}

inline bool HasDepthOrStencil(const Resource& texture) {
    return texture.Has(ddi::ResourceFlags::DepthStencil) || texture.HasStencilFormat();
}

// The SurfaceStateDescriptor::SurfaceType of a layout.
u32 GetLayoutSurfaceType(const SkmResourceInfo& layout);

// The cache control of a layout, with the bit for protected content.
u32 CacheControlOf(const SkmResourceInfo& layout);

// Returns the GPU's format for a format code of the memory-layout module.
GpuFormat AskForGpuFormat(const SkmResourceInfo& layout, u32 layoutCode);

// The GPU's format through which resolves access a texture.
GpuFormat GetTargetFormat(const Resource& texture, ddi::Format format);

// All mips and slices of a texture's surface, without auxiliary surfaces.
SurfaceStateDescriptor DescribeSurface(const Resource& texture, GpuFormat format);
// All mips and slices of a texture's stencil, or of a plane that has memory of its own.
SurfaceStateDescriptor DescribeSurface(const Resource& texture, const ResourceAllocation& surface,
                                       GpuFormat format);

// These functions select the slice that a surface begins at, and the mip that a piece draws to or reads. In a
// volume, `slice` is the depth slice.
inline void SelectSlice(SurfaceStateDescriptor& surface, u32 slice) {
    using State = SurfaceStateDescriptor;
    const u32 following = surface.Get(State::Depth) - slice;
    surface.Set(State::FirstSlice, slice);
    surface.Set(State::ViewExtent, following);
    if (surface.Get(State::Type) != State::SurfaceType::Texture3D) surface.Set(State::Depth, following);
}
inline void SelectTarget(SurfaceStateDescriptor& surface, u32 mip, u32 slice) {
    surface.Set(SurfaceStateDescriptor::TargetMip, mip);
    SelectSlice(surface, slice);
}
inline void SelectSource(SurfaceStateDescriptor& surface, u32 mip, u32 slice) {
    surface.Set(SurfaceStateDescriptor::FirstMip, mip);
    SelectSlice(surface, slice);
}

// The SurfaceStateDescriptor::AuxiliaryMode of a texture's compression, for Resource::AttachAuxiliary.
inline u32 CompressionModeOf(const Resource& texture) {
    using Mode = SurfaceStateDescriptor::AuxiliaryMode;
    if (texture.HasAuxiliary(AuxMask::Lossless)) return Mode::LosslessCompression;
    return texture.HasAuxiliary(AuxMask::Compressed) ? Mode::Compression : Mode::None;
}

// Rows of linear memory. `cacheControl` is that of the resource that they lie in.
inline SurfaceStateDescriptor DescribeRows(u64 address, GpuFormat format, u32 width, u32 height, u32 pitch,
                                           u32 cacheControl) {
    using State = SurfaceStateDescriptor;
    State rows = BltSurfaceStateTemplate;
    rows.Set(State::Type, State::SurfaceType::Texture2D);
    rows.Set(State::Format, format);
    rows.Put(State::CacheControl, cacheControl);
    rows.Put(State::Width, width - 1);
    rows.Put(State::Height, height - 1);
    rows.Put(State::Pitch, pitch - 1);
    rows.Put(State::Address, address);
    return rows;
}

}  // namespace BRIVO
