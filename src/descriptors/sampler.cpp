#include "descriptors/sampler.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/table.h"
#include "core/adapter.h"
#include "core/device.h"

namespace BRIVO {

namespace {

using ddi::SamplerDescription;
using ddi::SamplerFilter;
using ddi::TextureAddressMode;
using Sampler = SamplerDescriptor;

constexpr f32 LastLod = 14;
constexpr u32 NoShadow = 1;

// Converts a number to fixed point, with 8 fractional bits. NaN becomes 0.
u32 FixedPoint(f32 value, f32 least, f32 most) {
    if (std::isnan(value)) return 0;
    return static_cast<u32>(static_cast<i32>(std::clamp(value, least, most) * 256));
}

u32 AddressModeCode(u32 mode) {
    constexpr u8 Codes[] = {0, 0, 1, 2, 4, 5};
    return base::Translate(Codes, mode);
}

u32 ShadowFunctionCode(u32 comparison) {
    constexpr u8 Codes[] = {NoShadow, 0, 4, 6, 2, 7, 3, 5, 1};
    return base::Translate(Codes, comparison);
}

// The GPU has only even ratios, so odd ones are rounded up.
u32 AnisotropyCode(u32 ratio) {
    return (std::clamp(ratio, 1u, 16u) + 1) / 2 - 1;
}

u32 LodBiasCode(f32 bias, const ControlPanelSettings& settings) {
    constexpr f32 Min = -16, Max = 16 - 1.0f / 256;  // 16 would read as -16
    return FixedPoint(bias, settings.nonNegativeLodBias ? 0 : Min, Max);
}

// Without a linear filter between mips, the nearest mip is used, so a fraction below one half is dropped.
u32 MaximumLodCode(const SamplerDescription& description) {
    const u32 lod = FixedPoint(description.maxLod, 0, LastLod);
    const bool isCut = (description.filter & SamplerFilter::LinearMip) == 0 && (lod & 0xFF) < 0x80;
    return isCut ? lod & ~0xFFu : lod;
}

u32 ReductionOf(const SamplerDescription& description) {
    return description.filter >> SamplerFilter::ReductionPosition & 3;
}

// The control panel can force anisotropy on all samplers that filter linearly and do not compare.
void PutFilters(Sampler& sampler, const SamplerDescription& description, u32 forcedAnisotropy) {
    const auto has = [&](u32 bits) { return (description.filter & bits) == bits; };
    const bool isAsked = has(SamplerFilter::AllLinear | SamplerFilter::Anisotropic);
    const bool isForced = forcedAnisotropy != 0 && has(SamplerFilter::AllLinear) &&
                          ReductionOf(description) != SamplerFilter::Comparison;
    const bool isAnisotropic = isForced || (isAsked && description.maxAnisotropy > 1);
    const auto filter = [&](u32 linear) {
        if (isAnisotropic) return Sampler::Filter::Anisotropic;
        return has(linear) ? Sampler::Filter::Linear : Sampler::Filter::Point;
    };
    sampler.Put(Sampler::AnisotropicAlgorithm, isAsked);
    sampler.Put(Sampler::MinFilter, filter(SamplerFilter::LinearMinification));
    sampler.Put(Sampler::MagFilter, filter(SamplerFilter::LinearMagnification));
    sampler.Put(Sampler::MipFilter,
                has(SamplerFilter::LinearMip) ? Sampler::FilterOfMips::Linear : Sampler::FilterOfMips::Point);
    const u32 ratio = forcedAnisotropy != 0 ? forcedAnisotropy : description.maxAnisotropy;
    if (isAnisotropic) sampler.Put(Sampler::MaxAnisotropy, AnisotropyCode(ratio));
}

void PutReduction(Sampler& sampler, const SamplerDescription& description) {
    const u32 reduction = ReductionOf(description);
    const bool compares = reduction == SamplerFilter::Comparison;
    sampler.Put(Sampler::Reduction, reduction);
    sampler.Put(Sampler::Reduces, reduction == SamplerFilter::Minimum || reduction == SamplerFilter::Maximum);
    sampler.Put(Sampler::ShadowFunction,
                compares ? ShadowFunctionCode(description.comparisonFunction) : NoShadow);
}

Sampler EncodeWithoutBorder(const SamplerDescription& description, const ControlPanelSettings& settings) {
    constexpr u32 OnAllAxes = 0x3F;
    Sampler sampler;
    PutFilters(sampler, description, settings.forcedAnisotropy);
    PutReduction(sampler, description);
    sampler.Put(Sampler::LodBias, LodBiasCode(description.mipLodBias, settings));
    sampler.Put(Sampler::MinLod, FixedPoint(description.minLod, 0, LastLod));
    sampler.Put(Sampler::MaxLod, MaximumLodCode(description));
    sampler.Put(Sampler::AddressU, AddressModeCode(description.addressU));
    sampler.Put(Sampler::AddressV, AddressModeCode(description.addressV));
    sampler.Put(Sampler::AddressW, AddressModeCode(description.addressW));
    sampler.Put(Sampler::AddressRounding, OnAllAxes);
    return sampler;
}

bool UsesBorder(const SamplerDescription& description) {
    return description.addressU == TextureAddressMode::Border ||
           description.addressV == TextureAddressMode::Border ||
           description.addressW == TextureAddressMode::Border;
}

}  // namespace

void EncodeSamplerState(Device& device, const SamplerDescription& description, SamplerDescriptor* sampler) {
    Sampler state = EncodeWithoutBorder(description, device.adapter.controlPanel);
    *sampler = state;  // it stays like this if there is no memory for the color
    if (!UsesBorder(description)) return;
    state.Put(Sampler::BorderColor, device.borderColors.GetBorderColorAddress(description.borderColor));
    *sampler = state;
}

}  // namespace BRIVO
