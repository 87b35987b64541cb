#pragma once

#include <array>
#include <cstddef>

#include "base/handle.h"
#include "ddi/format.h"

// How the runtime describes descriptor heaps and what lies in them.

namespace ddi {

using BRIVO::HandleRecord;

struct DescriptorHeapType {
    enum : u32 { Views, Samplers, RenderTargets, DepthStencils, Count };
};

struct DescriptorHeapDescription {
    static constexpr u32 CpuVisible = 1;
    static constexpr u32 GpuVisible = 2;

    u32 type;
    u32 count;
    u32 flags;
    u32 nodeMask;
};
static_assert(sizeof(DescriptorHeapDescription) == 16);

struct ConstantBufferViewDescription {
    u64 address;
    u32 size;
};
static_assert(sizeof(ConstantBufferViewDescription) == 16);

enum class ViewDimension : u32 {
    Buffer = 1,
    Texture1D,
    Texture2D,
    Texture3D,
    TextureCube,
    AccelerationStructure
};

struct BufferViewFlags {
    static constexpr u32 Raw = 1;
};

// As a count of mips, slices or cubes in shader-resource views: all from the first one on.
inline constexpr u32 AllFromFirst = ~0u;

struct ShaderResourceViewDescription {
    const HandleRecord* resource;
    Format format;
    ViewDimension dimension;
    u32 componentMapping;  // 3 bits for each of red, green, blue and alpha
    union {
        struct {
            u64 firstElement;
            u32 elementCount;
            u32 stride;  // of structures, else 0
            u32 flags;
        } buffer;
        struct {
            u32 firstMip;
            u32 firstSlice;
            u32 mipCount;
            u32 arraySize;
            f32 minLod;
        } texture1D;
        struct {
            u32 firstMip;
            u32 firstSlice;
            u32 mipCount;
            u32 arraySize;
            u32 plane;
            f32 minLod;
        } texture2D;
        struct {
            u32 firstMip;
            u32 mipCount;
            f32 minLod;
        } texture3D;
        struct {
            u32 firstMip;
            u32 mipCount;
            u32 firstFace;
            u32 cubeCount;
            f32 minLod;
        } cube;
        struct {
            u64 address;
        } accelerationStructure;
    };
};
static_assert(offsetof(ShaderResourceViewDescription, buffer) == 24);

// What a render-target or unordered-access view of a texture shows: slices of one mip.
struct TextureTarget {
    u32 mip;
    u32 firstSlice;  // of the array, of the cubes' faces or of the volume's depth
    u32 sliceCount;
    u32 plane;  // only for two-dimensional textures
};

struct UnorderedAccessViewDescription {
    const HandleRecord* resource;
    Format format;
    ViewDimension dimension;
    union {
        struct {
            const HandleRecord* counter;  // the buffer with the view's append counter, or null
            u64 firstElement;
            u32 elementCount;
            u32 stride;
            u64 counterOffset;
            u32 flags;
        } buffer;
        TextureTarget texture;
    };
};
static_assert(offsetof(UnorderedAccessViewDescription, buffer) == 16);

struct RenderTargetViewDescription {
    const HandleRecord* resource;
    Format format;
    ViewDimension dimension;
    union {
        struct {
            u64 firstElement;
            u32 elementCount;
        } buffer;
        TextureTarget texture;
    };
};
static_assert(offsetof(RenderTargetViewDescription, buffer) == 16);

struct DepthStencilViewDescription {
    static constexpr u32 ReadOnlyDepth = 1;
    static constexpr u32 ReadOnlyStencil = 2;

    const HandleRecord* resource;
    Format format;
    ViewDimension dimension;
    u32 flags;
    u32 mip;
    u32 firstSlice;
    u32 arraySize;
};
static_assert(offsetof(DepthStencilViewDescription, flags) == 16);

struct SamplerFilter {
    static constexpr u32 LinearMip = 0x1;
    static constexpr u32 LinearMagnification = 0x4;
    static constexpr u32 LinearMinification = 0x10;
    static constexpr u32 AllLinear = LinearMip | LinearMagnification | LinearMinification;
    static constexpr u32 Anisotropic = 0x40;
    static constexpr u32 ReductionPosition = 7;
    enum Reduction : u32 { Standard, Comparison, Minimum, Maximum };
};

struct TextureAddressMode {
    enum : u32 { Wrap = 1, Mirror, Clamp, Border, MirrorOnce };
};

struct SamplerDescription {
    u32 filter;
    u32 addressU;
    u32 addressV;
    u32 addressW;
    f32 mipLodBias;
    u32 maxAnisotropy;
    u32 comparisonFunction;
    std::array<f32, 4> borderColor;
    f32 minLod;
    f32 maxLod;
};
static_assert(sizeof(SamplerDescription) == 52);

struct CreateSamplerArguments {
    const SamplerDescription* description;
};

}  // namespace ddi
