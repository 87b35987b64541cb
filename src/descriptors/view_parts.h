#pragma once

#include <algorithm>

#include "core/device.h"
#include "ddi/descriptors.h"
#include "gpu/surface_formats.h"
#include "resources/resource.h"

// What the views of shaders and those of render targets have in common. Applications write views by the
// thousand in a frame. What all of them need is inline, so that a view stays in registers until it is
// written; for the same reason rarer steps take and return it by value.

namespace BRIVO {

// A slot may be memory of the GPU: it is written once and never read.
template <class Descriptor>
void WriteDescriptor(u64 slot, const Descriptor& descriptor) {
    *Require(reinterpret_cast<Descriptor*>(slot)) = descriptor;
}
// Joining the view with `NoFields` does not change it, but makes the compiler write it in wide stores.
inline void WriteDescriptor(u64 slot, const SurfaceStateDescriptor& view) {
    *Require(reinterpret_cast<SurfaceStateDescriptor*>(slot)) = NoFields | view;
}

// These functions return a null view if the range is empty.
SurfaceStateDescriptor DescribeTypedBuffer(u64 address, ddi::Format format, u64 firstElement,
                                           u32 elementCount);
[[gnu::always_inline]] inline SurfaceStateDescriptor DescribeRawBuffer(u64 address, u64 size) {
    SurfaceStateDescriptor view;
    if (size == 0) return view;
    view.Set(SurfaceStateDescriptor::Type, SurfaceStateDescriptor::SurfaceType::Buffer);
    view.Set(SurfaceStateDescriptor::Format, SurfaceStateDescriptor::BytesFormat);
    view.Set(SurfaceStateDescriptor::Address, address);
    EncodeBufferSurfaceSize(view, size);
    return view;
}

// For views of buffers. Those of textures get the mode with the rest of the view state.
inline void EncodeTiledResourceMode(SurfaceStateDescriptor& view, const Resource& buffer) {
    constexpr auto Mode = SurfaceStateDescriptor::TiledResourceMode;
    view.Set(Mode, buffer.ViewState().Get(Mode));
}

inline constexpr u32 ChannelsInOrder = 0x977;  // red, green, blue and alpha
inline constexpr u32 AllCubeFaces = 0x3F;

// The GPU numbers the kinds of textures in the runtime's order.
constexpr u32 SurfaceTypeOf(ddi::ViewDimension dimension) {
    return static_cast<u32>(dimension) - static_cast<u32>(ddi::ViewDimension::Texture1D);
}
static_assert(SurfaceTypeOf(ddi::ViewDimension::TextureCube) == SurfaceStateDescriptor::SurfaceType::Cube);

// Starts a view with its type, format and channels. The caller joins it with the view state of the texture.
inline SurfaceStateDescriptor StartView(ddi::Format format, ddi::ViewDimension dimension,
                                        u32 channels = ChannelsInOrder) {
    SurfaceStateDescriptor view = NoFields;
    view.Put(SurfaceStateDescriptor::Type, SurfaceTypeOf(dimension));
    view.Put(SurfaceStateDescriptor::Format, GpuFormat::R8G8B8A8_UNORM);  // stays if `format` has no views
    EncodeSurfaceStateFormat(view.dwords[SurfaceStateDescriptor::Format.dword], format);
    view.Put(SurfaceStateDescriptor::ChannelSelects, channels);
    return view;
}

inline void SetSlices(SurfaceStateDescriptor& view, u32 firstSlice, u32 sliceCount) {
    view.Put(SurfaceStateDescriptor::IsArray, firstSlice != 0 || sliceCount != 0);
    view.Put(SurfaceStateDescriptor::FirstSlice, firstSlice);
    view.Put(SurfaceStateDescriptor::ViewExtent, sliceCount - 1);
    view.Put(SurfaceStateDescriptor::Depth, sliceCount - 1);
}

// Adds the compression of a texture to a view, and its clear color in the view's format.
SurfaceStateDescriptor WithCompression(SurfaceStateDescriptor view, const Resource& resource);

// The plane that a view shows, if the texture has planes for luma and chroma.
struct PlaneOfView {
    enum Code : u32 { Both, Luma, Chroma };
    u32 index;  // as the application counts planes
    Code code;  // as layouts number them
    u32 slice;
    ddi::Format format;
};
// Adapts a view to a video texture, whose elements may hold two texels, or whose planes may hold luma and
// chroma. Returns views of other textures unchanged.
SurfaceStateDescriptor OfVideoFormat(SurfaceStateDescriptor view, const Resource& resource,
                                     const PlaneOfView& plane);

// Whether a view shows each block of a compressed texture as a texel.
inline bool ShowsBlocks(const Resource& resource, ddi::Format format) {
    return SurfaceFormatOf(resource.Shape().format).Is(SurfaceFormat::Compressed) &&
           !SurfaceFormatOf(format).Is(SurfaceFormat::Compressed);
}
// For views for which `ShowsBlocks` is true: returns the view with only its first mip, and with the address
// of that mip. Otherwise the GPU would halve the number of blocks from mip to mip, and look for all mips but
// the largest in the wrong place.
SurfaceStateDescriptor OfBlocks(SurfaceStateDescriptor view, const Resource& resource, ddi::Format format);

// Describes the slices or the plane that a view writes to. The caller sets the mip, whose field depends on
// the kind of view.
SurfaceStateDescriptor DescribeTextureTarget(const Resource& resource, ddi::Format format,
                                             ddi::ViewDimension dimension, const ddi::TextureTarget& target);

}  // namespace BRIVO
