#pragma once

#include <cstddef>

#include "base/handle.h"
#include "ddi/format.h"

// How the runtime describes heaps and resources, and what it asks about their memory.

namespace ddi {

using BRIVO::HandleRecord;

enum class ResourceDimension : u32 { Buffer = 1, Texture1D, Texture2D, Texture3D };

struct ResourceFlags {
    static constexpr u32 RenderTarget = 0x1;
    static constexpr u32 DepthStencil = 0x2;
    static constexpr u32 CrossAdapter = 0x4;
    static constexpr u32 SimultaneousAccess = 0x8;
    static constexpr u32 ShaderResource = 0x10;  // set unless the application denies access by shaders
    static constexpr u32 ContentProtection = 0x40;
    static constexpr u32 UnorderedAccess = 0x80;
    static constexpr u32 VideoEncodeReference = 0x1000;  // rounded up to blocks of 64 x 64 texels
};

// How a texture is laid out in memory: requested in descriptions, reported in allocation infos.
struct TextureLayout {
    enum : u32 {
        Unknown,
        RowMajor,
        Undefined64K,
        Standard64K,
        TiledY = 256,
        TiledX = 257,
        // Tiles of 64 KiB, by dimension and texel size, in the two modes of siblings::SkmTiling.
        Tiles2DOf8Bits = 259,
        Tiles2DOf32Bits,
        Tiles2DOf128Bits,
        Tiles3DOf16Bits,
        Tiles3DOf32Bits,
        Tiles3DOf128Bits,
        LastOfMode2 = Tiles3DOf128Bits,
        LastOfMode1 = 270,
    };
};

// The fields that all interfaces have. Later interfaces append more.
struct ResourceDescription {
    // A bit of `width` that marks buffers for extension requests.
    static constexpr u64 ExtensionHeapWidth = u64{1} << 63;

    HandleRecord* placementBuffer;  // spans the heap that the resource is placed in; null if it is not placed
    u64 placementOffset;
    ResourceDimension dimension;
    u64 width;
    u32 height;
    u16 depthOrArraySize;
    u16 mipCount;
    Format format;
    u32 sampleCount;
    u32 sampleQuality;  // as in SampleDescription
    u32 layout;
    u32 flags;
    u32 initialState;            // from build 8 of interface 80 on: the initial barrier layout
    const void* rowMajorLayout;  // row and slice pitch, or null
};
static_assert(sizeof(ResourceDescription) == 72 && offsetof(ResourceDescription, width) == 24 &&
              offsetof(ResourceDescription, format) == 40 && offsetof(ResourceDescription, flags) == 56);

// The form from build 8 of interface 80 on.
struct CastableResourceDescription : ResourceDescription {
    u32 feedbackRegion[3];  // the mip region of a sampler-feedback map
    u32 castableFormatCount;
    const Format* castableFormats;  // that views may have besides the resource's own format
};
static_assert(sizeof(CastableResourceDescription) == 96);

struct HeapDescription {
    static constexpr u32 Primary = 0x10;   // of `flags`: the heap holds images for the screen
    static constexpr u32 NoCpuAccess = 0;  // this and the next two: values of `cpuPageProperty`
    static constexpr u32 WriteCombined = 1;
    static constexpr u32 WriteBack = 2;

    u64 size;
    u64 alignment;
    u32 memoryPool;
    u32 cpuPageProperty;
    u32 flags;
    u32 creationNodes;
    u32 visibleNodes;
};
static_assert(sizeof(HeapDescription) == 40);

// The optimized clear value: the one to which the application expects to clear the resource.
struct ClearValue {
    Format format;
    f32 channels[4];  // or the depth, then the stencil in a byte
};
static_assert(sizeof(ClearValue) == 20);

// How many bytes of private memory the driver needs for a heap and for a resource.
struct HeapAndResourceSizes {
    u64 heap;
    u64 resource;
};

// A heap or resource that another device or process shares.
struct OpenedAllocation {
    u32 allocation;
    const void* privateData;  // the layout that its creator has stored
    u32 privateDataSize;
    u64 gpuAddress;  // out
    u64 reserved[6];
};
static_assert(sizeof(OpenedAllocation) == 80);
struct OpenHeapAndResourceArguments {
    u32 count;
    const OpenedAllocation* allocations;
    u64 kernelResource;
    const void* privateData;
    u32 privateDataSize;
    u32 initialState;
};
static_assert(sizeof(OpenHeapAndResourceArguments) == 40 &&
              offsetof(OpenHeapAndResourceArguments, initialState) == 36);

// Where a subresource lies in the memory of its resource.
struct SubresourceInfo {
    u64 offset;
    u64 rowPitch;
    u64 depthPitch;
    // Where the subresource begins in the row of tiles at `offset`: X in bytes, Y in rows of texels.
    u16 tileX;
    u16 tileY;
    u16 reserved[2];
};
static_assert(sizeof(SubresourceInfo) == 32);

struct ResourceAllocationInfo {
    u64 size;  // of the main surface and its planes
    u64 headerSize;
    u64 auxiliarySize;
    u32 alignment;
    u32 headerAlignment;
    u32 auxiliaryAlignment;
    u32 layout;
    u8 swizzleTransitions[7];
    u8 reserved;
};
static_assert(sizeof(ResourceAllocationInfo) == 48 &&
              offsetof(ResourceAllocationInfo, swizzleTransitions) == 40);

// The allocation info of interfaces 2 and 10.
struct ResourceAllocationInfoV1 {
    u64 size;
    u64 headerSize;
    u64 auxiliarySize;
    u64 alignment;
    u32 headerAlignment;
    u8 swizzleTransitions1To4[4];
    u64 auxiliaryAlignment;
    u32 layout;
    u8 swizzleTransition0;
    u8 reserved[3];
};
static_assert(sizeof(ResourceAllocationInfoV1) == 56 && offsetof(ResourceAllocationInfoV1, layout) == 48);

}  // namespace ddi
