#pragma once

#include "ddi/descriptors.h"
#include "gpu/field.h"

namespace BRIVO {

struct Device;

// The GPU's description of a sampler.
struct SamplerDescriptor : PackedDwords<SamplerDescriptor, 4> {
    struct Filter {
        enum : u32 { Point, Linear, Anisotropic };
    };
    struct FilterOfMips {
        enum : u32 { Point = 1, Linear = 3 };
    };
    static constexpr Field AnisotropicAlgorithm{0, 0, 1};
    static constexpr Field LodBias{0, 1, 13};  // signed; levels of detail have 8 fractional bits
    static constexpr Field MinFilter{0, 14, 3}, MagFilter{0, 17, 3}, MipFilter{0, 20, 2};

    static constexpr Field ShadowFunction{1, 1, 3};
    static constexpr Field MaxLod{1, 8, 12}, MinLod{1, 20, 12};

    static constexpr OffsetField BorderColor{2, 6, 23};  // from the dynamic-state base

    static constexpr Field AddressW{3, 0, 3}, AddressV{3, 3, 3}, AddressU{3, 6, 3};
    static constexpr Field Reduces{3, 9, 1};  // to the minimum or the maximum
    static constexpr Field AddressRounding{3, 13, 6};
    static constexpr Field MaxAnisotropy{3, 19, 3};
    static constexpr Field Reduction{3, 22, 2};

    constexpr SamplerDescriptor() : PackedDwords{{0, 1, 1, 0}} {}
};
static_assert(sizeof(SamplerDescriptor) == 16);

// Border colors come from the device's pool. `sampler` may be GPU memory: it is written and never read.
void EncodeSamplerState(Device& device, const ddi::SamplerDescription& description,
                        SamplerDescriptor* sampler);

}  // namespace BRIVO
