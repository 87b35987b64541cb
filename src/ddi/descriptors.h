#pragma once

#include <array>

#include "base/handle.h"

// How the runtime describes descriptor heaps and what lies in them.

namespace ddi {

struct DescriptorHeapType {
    enum : u32 { Views, Samplers, RenderTargets, DepthStencils, Count };
};

struct DescriptorHeapDescription {
    static constexpr u32 CpuVisible = 1;
    static constexpr u32 GpuVisible = 2;

    u32 type;
    u32 count;
    u32 flags;
};
static_assert(sizeof(DescriptorHeapDescription) == 12);

struct ConstantBufferViewDescription {
    u64 address;
    u32 size;
};
static_assert(sizeof(ConstantBufferViewDescription) == 16);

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
    u32 maximumAnisotropy;
    u32 comparisonFunction;
    std::array<f32, 4> borderColor;
    f32 minimumLod;
    f32 maximumLod;
};
static_assert(sizeof(SamplerDescription) == 52);

struct CreateSamplerArguments {
    const SamplerDescription* description;
};

}  // namespace ddi
