#include "descriptors/sampler.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/adapter.h"
#include "core/device.h"

namespace BRIVO {

namespace {

using ddi::SamplerDescription;
using ddi::SamplerFilter;
using ddi::TextureAddressMode;

constexpr u32 BorderDword = 2;
constexpr u32 WithoutBorder = 1;

// 8 bits behind the point; what is no number counts as 0.
u32 FixedPoint(f32 value, f32 least, f32 most) {
    if (std::isnan(value)) return 0;
    return static_cast<u32>(static_cast<i32>(std::clamp(value, least, most) * 256));
}

u32 AddressModeCode(u32 mode) {
    constexpr u8 Codes[] = {0, 0, 1, 2, 4, 5};
    return mode < std::size(Codes) ? Codes[mode] : 0;
}

u32 ShadowFunctionCode(u32 comparison) {
    constexpr u8 Codes[] = {1, 0, 4, 6, 2, 7, 3, 5, 1};
    return comparison < std::size(Codes) ? Codes[comparison] : 1;
}

// Ratios are even; an odd one counts as the next.
u32 AnisotropyCode(u32 ratio) {
    return (std::clamp(ratio, 1u, 16u) + 1) / 2 - 1;
}

u32 PlainFilterCode(u32 filter) {
    const u32 minification = (filter & SamplerFilter::LinearMinification) != 0 ? 1 : 0;
    const u32 magnification = (filter & SamplerFilter::LinearMagnification) != 0 ? 1 : 0;
    const u32 mip = (filter & SamplerFilter::LinearMip) != 0 ? 3 : 1;
    return minification << 14 | magnification << 17 | mip << 20;
}

// Without a filter between mips the last one counts whole until halfway to the next.
u32 MaximumLodCode(const SamplerDescription& description) {
    const u32 lod = FixedPoint(description.maximumLod, 0, 14);
    const bool isCut = (description.filter & SamplerFilter::LinearMip) == 0 && (lod & 0xFF) < 0x80;
    return isCut ? lod & ~0xFFu : lod;
}

SamplerDescriptor Encode(const SamplerDescription& description, const ControlPanelSettings& settings) {
    constexpr u32 AnisotropicFilterCode = 0x348000;
    constexpr u32 RoundsAddresses = 0x7E000;

    const u32 filter = description.filter;
    const u32 reduction = filter >> SamplerFilter::ReductionPosition & 3;
    const u32 forced = settings.forcedAnisotropy;
    const bool isLinear = (filter & SamplerFilter::AllLinear) == SamplerFilter::AllLinear;
    const bool asksForAnisotropy = isLinear && (filter & SamplerFilter::Anisotropic) != 0;
    const bool isAnisotropic = (asksForAnisotropy && description.maximumAnisotropy > 1) ||
                               (isLinear && forced != 0 && reduction != SamplerFilter::Comparison);
    const u32 anisotropy =
        isAnisotropic ? AnisotropyCode(forced != 0 ? forced : description.maximumAnisotropy) : 0;
    const u32 bias = FixedPoint(description.mipLodBias, settings.nonNegativeLodBias ? 0 : -16, 16);
    const u32 shadow =
        reduction == SamplerFilter::Comparison ? ShadowFunctionCode(description.comparisonFunction) : 1;
    const bool isExtreme = reduction == SamplerFilter::Minimum || reduction == SamplerFilter::Maximum;

    return {{
        (asksForAnisotropy ? 1u : 0) | (bias & 0x1FFF) << 1 |
            (isAnisotropic ? AnisotropicFilterCode : PlainFilterCode(filter)),
        1 | shadow << 1 | MaximumLodCode(description) << 8 | FixedPoint(description.minimumLod, 0, 14) << 20,
        WithoutBorder,
        AddressModeCode(description.addressW) | AddressModeCode(description.addressV) << 3 |
            AddressModeCode(description.addressU) << 6 | (isExtreme ? 1u : 0) << 9 | RoundsAddresses |
            anisotropy << 19 | reduction << 22,
    }};
}

bool UsesBorder(const SamplerDescription& description) {
    return description.addressU == TextureAddressMode::Border ||
           description.addressV == TextureAddressMode::Border ||
           description.addressW == TextureAddressMode::Border;
}

}  // namespace

void EncodeSamplerState(Device& device, const SamplerDescription& description, SamplerDescriptor* sampler) {
    *sampler = Encode(description, device.adapter.controlPanel);
    if (UsesBorder(description)) {
        const auto color = std::bit_cast<std::array<u32, 4>>(description.borderColor);
        sampler->dwords[BorderDword] = WithoutBorder | device.borderColors.GetBorderColorAddress(color);
    }
}

}  // namespace BRIVO
