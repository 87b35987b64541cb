#pragma once

#include "blt/layout_surface.h"
#include "ddi/copies.h"

namespace BRIVO {

enum class CopyRole { Destination, Source };

// One side of a copy: a subresource of a texture, or rows in a buffer. Sizes count elements, which are texels
// or blocks of them.
struct CopySurface {
    enum class Plane : u8 { Color, Depth, Stencil, Video };

    // Throws E_INVALIDARG if the subresource does not exist. A buffer counts as one row of bytes.
    CopySurface(const Resource& resource, u32 subresource);
    CopySurface(const Resource& buffer, u64 offset, const ddi::Footprint& footprint);

    bool IsTexture() const { return !resource->IsBuffer(); }
    u32 Samples() const { return 1u << state.Get(SurfaceStateDescriptor::SampleCount); }
    u32 AuxMode() const { return state.Get(SurfaceStateDescriptor::AuxMode); }

    // Lets the copy go through the compression, or read through the hierarchical depth.
    void AttachAuxiliary(CopyRole role);
    // Like `AttachAuxiliary` for a source, but for copies of whole resources, which can also read a
    // compressed stencil.
    void AttachAuxiliaryOfWholeSource();

    SurfaceStateDescriptor state;  // of all mips and slices, without a format
    const Resource* resource;
    const SkmResourceInfo* layout;  // of the plane
    ddi::Format format;             // of the plane's elements
    u32 elementSize;
    u32 blockWidth = 1;
    u32 blockHeight = 1;
    u32 width;
    u32 height;
    u32 depth;

    // In a texture
    u32 subresource = 0;
    u32 mip = 0;
    u32 slice = 0;
    Plane plane = Plane::Color;
    u8 layoutPlane = 0;  // the plane's number in its layout, from 1; 0 if no other plane is in that layout
    bool isTiledVolume = false;

    // In a buffer
    u64 offset = 0;
    u32 rowPitch = 0;
    u32 slicePitch = 0;

  private:
    void ChoosePlane(u32 index);
    void SetExtent(u32 texelsAcross, u32 texelsDown, u32 slices);
};

// BlockOf returns the block that contains a texel, BlocksUpTo the number of blocks that this many texels
// need. Block sizes are powers of two.
inline u32 BlockOf(u32 texel, u32 blockSize) {
    return texel >> std::countr_zero(blockSize);
}
inline u32 BlocksUpTo(u32 texel, u32 blockSize) {
    return static_cast<u32>((u64{texel} + blockSize - 1) >> std::countr_zero(blockSize));
}

// The number of planes that have subresources of their own.
u32 PlaneCountOf(const Resource& texture);

// Whether copies read this depth buffer without its hierarchical depth. The barrier before them must then
// write the depth out.
bool IsDepthCopiedAlone(const Resource& texture);

// Makes the other side of a depth, stencil or video plane take that plane's format. Throws E_INVALIDARG if
// the two sides then differ in the size of their elements or in their samples.
void MatchFormats(CopySurface& destination, CopySurface& source);

// Whether the range lies in a GPU buffer. Buffers that hold a request to the driver do not count.
inline bool LiesInBuffer(const Resource& buffer, u64 offset, u64 size) {
    const u64 end = buffer.IsBuffer() && buffer.Extension() == nullptr ? buffer.Shape().width : 0;
    return offset <= end && size <= end - offset;
}
inline void RequireBufferRange(const Resource& buffer, u64 offset, u64 size) {
    if (!LiesInBuffer(buffer, offset, size)) throw Exception(E_INVALIDARG);
}

}  // namespace BRIVO
