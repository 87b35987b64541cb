#pragma once

#include "ddi/descriptors.h"
#include "entry/device.h"
#include "resources/resource.h"
#include "resources/surface_formats.h"

// What the views of shaders and those of render targets have in common. Applications write views by the
// thousand in a frame. What all of them need is inline, so that a view stays in registers until it is
// written; for the same reason rarer steps take and return it by value.

namespace BRIVO {

// Null for a view of nothing.
inline const Resource* ResourceOfView(const HandleRecord* handle) {
    return handle != nullptr ? static_cast<const Resource*>(handle->object) : nullptr;
}

// A slot may be memory of the GPU: it is written once and never read.
template <class Descriptor>
void WriteDescriptor(u64 slot, const Descriptor& descriptor) {
    *Require(reinterpret_cast<Descriptor*>(slot)) = descriptor;
}

// Both describe nothing when there is nothing in the range.
SurfaceState DescribeTypedBuffer(u64 address, u32 format, u64 firstElement, u32 elementCount);
SurfaceState DescribeRawBuffer(u64 address, u64 size);

inline u32 SurfaceTypeOf(u32 viewDimension) {
    using Type = SurfaceState::SurfaceType;
    static constexpr u8 Types[] = {Type::Null,      Type::Buffer,    Type::Texture1D,
                                   Type::Texture2D, Type::Texture3D, Type::Cube};
    return viewDimension < std::size(Types) ? Types[viewDimension] : u32{Type::Null};
}

inline SurfaceState DescribeTexture(const Resource& resource, u32 format, u32 dimension) {
    SurfaceState view = resource.ViewState();
    view.Set(SurfaceState::Type, SurfaceTypeOf(dimension));
    EncodeSurfaceStateFormat(view.dwords[SurfaceState::Format.dword], format);
    return view;
}

inline void SetSlices(SurfaceState& view, u32 firstSlice, u32 sliceCount) {
    view.Put(SurfaceState::IsArray, firstSlice != 0 || sliceCount != 0);
    view.Put(SurfaceState::FirstSlice, firstSlice);
    view.Put(SurfaceState::ViewExtent, sliceCount - 1);
    view.Set(SurfaceState::Depth, sliceCount - 1);
}

// The compression of a texture, and its clear colour in the format of the view.
SurfaceState WithCompression(SurfaceState view, const Resource& resource);

// Textures of video formats hold two texels in an element, or luma and chroma in planes.
struct PlaneOfView {
    enum Code : u32 { Both, Luma, Chroma };
    u32 index;  // as the application counts planes
    Code code;  // as layouts do
    u32 slice;
    u32 format;
};
SurfaceState OfVideoFormat(SurfaceState view, const Resource& resource, const PlaneOfView& plane);

// The slices or the plane that a view writes to. The number of the mip has its place in each kind of view.
SurfaceState DescribeTextureTarget(const Resource& resource, u32 format, u32 dimension,
                                   const ddi::TextureTarget& target);

}  // namespace BRIVO
