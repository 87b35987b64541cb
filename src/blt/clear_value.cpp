#include "blt/clear_value.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

enum class Number { Unorm, Snorm, Uint, Sint, Half, RoundedUnorm8, Alpha8, Bits };

struct Packing {
    std::array<GpuFormat, 5> formats;
    Number number;
    u8 bits;
};

using F = GpuFormat;

constexpr u32 Alpha = 3;

constexpr Packing Packings[] = {
    {{F::R16G16B16A16_UNORM, F::R16G16_UNORM, F::R16_UNORM}, Number::Unorm, 16},
    {{F::R16G16B16A16_SNORM, F::R16G16_SNORM, F::R16_SNORM}, Number::Snorm, 16},
    {{F::R16G16B16A16_SINT, F::R16G16_SINT, F::R16_SINT}, Number::Sint, 16},
    {{F::R16G16B16A16_UINT, F::R16G16_UINT, F::R16_UINT}, Number::Uint, 16},
    {{F::R16G16B16A16_FLOAT, F::R16G16_FLOAT, F::R16_FLOAT}, Number::Half, 16},
    {{F::B8G8R8A8_UNORM, F::R8G8B8A8_UNORM, F::B8G8R8X8_UNORM, F::R8G8_UNORM, F::R8_UNORM},
     Number::RoundedUnorm8,
     8},
    {{F::R10G10B10A2_UNORM}, Number::Unorm, 10},
    {{F::R10G10B10A2_UINT}, Number::Uint, 10},
    {{F::R8G8B8A8_SNORM, F::R8G8_SNORM, F::R8_SNORM}, Number::Snorm, 8},
    {{F::R8G8B8A8_SINT, F::R8G8_SINT, F::R8_SINT}, Number::Sint, 8},
    {{F::R8G8B8A8_UINT, F::R8G8_UINT, F::R8_UINT}, Number::Uint, 8},
    {{F::A8_UNORM}, Number::Alpha8, 8},
    {{F::R32_UINT, SurfaceStateDescriptor::BytesFormat}, Number::Bits, 32},
};

// The sizes and channels of an element's fields, from the lowest bit up.
struct ElementFields {
    GpuFormat firstFormat, lastFormat;
    std::array<u8, 4> bits;
    std::array<u8, 4> channels{0, 1, 2, 3};
};

constexpr ElementFields FieldsOfFormats[] = {
    {F::R16G16B16A16_UNORM, F::R16G16B16A16_FLOAT, {16, 16, 16, 16}},
    {F::B8G8R8A8_UNORM, F::B8G8R8A8_UNORM_SRGB, {8, 8, 8, 8}, {2, 1, 0, 3}},
    {F::R10G10B10A2_UNORM, F::R10G10B10A2_UINT, {10, 10, 10, 2}},
    {F::R8G8B8A8_UNORM, F::R8G8B8A8_UINT, {8, 8, 8, 8}},
    {F::R16G16_UNORM, F::R16G16_FLOAT, {16, 16}},
    {F::R11G11B10_FLOAT, F::R11G11B10_FLOAT, {11, 11, 10}},
    {F::B8G8R8X8_UNORM, F::B8G8R8X8_UNORM_SRGB, {8, 8, 8, 8}, {2, 1, 0, 3}},
    {F::B5G6R5_UNORM, F::B5G6R5_UNORM, {5, 6, 5}, {2, 1, 0}},
    {F::B5G5R5A1_UNORM, F::B5G5R5A1_UNORM, {5, 5, 5, 1}, {2, 1, 0, 3}},
    {F::B4G4R4A4_UNORM, F::B4G4R4A4_UNORM, {4, 4, 4, 4}, {2, 1, 0, 3}},
    {F::R8G8_UNORM, F::R8G8_UINT, {8, 8}},
    {F::R16_UNORM, F::R16_FLOAT, {16}},
    {F::R8_UNORM, F::R8_UINT, {8}},
    {F::A8_UNORM, F::A8_UNORM, {8}, {3}},
};

const Packing* PackingOf(GpuFormat format) {
    for (const Packing& packing : Packings) {
        if (format != F::None && std::ranges::count(packing.formats, format) != 0) return &packing;
    }
    return nullptr;
}

u32 Truncate(f32 value, f32 least, f32 most, f32 scale) {
    if (ClassifyFloatValue(value) == FloatClass::NotANumber) return 0;
    return static_cast<u32>(static_cast<i32>(std::clamp(value, least, most) * scale));
}

u32 ConvertChannel(const Packing& packing, const std::array<u32, 4>& color, u32 channel) {
    if (packing.number == Number::Bits) return color[channel];
    const u32 bits = packing.bits == 10 && channel == Alpha ? 2 : packing.bits;
    const u32 mask = (1u << bits) - 1;
    const f32 value = std::bit_cast<f32>(color[channel]);
    const f32 most = static_cast<f32>(mask), maxSigned = static_cast<f32>(mask / 2);
    switch (packing.number) {
        case Number::Unorm:
            return Truncate(value, 0, 1, most);
        case Number::Snorm:
            return Truncate(value, -1, 1, maxSigned) & mask;
        case Number::Uint:
            return Truncate(value, 0, most, 1);
        case Number::Sint:
            return Truncate(value, -maxSigned - 1, maxSigned, 1) & mask;
        case Number::Half:
            return FloatToHalf(value);
        case Number::Alpha8:
            return channel == 0 ? FloatToUnorm8(std::bit_cast<f32>(color[Alpha])) : 0;
        default:
            return FloatToUnorm8(value);
    }
}

}  // namespace

FloatClass ClassifyFloatValue(f32 value) {
    using enum FloatClass;
    const bool isNegative = std::signbit(value);
    switch (std::fpclassify(value)) {
        case FP_INFINITE:
            return isNegative ? NegativeInfinity : PositiveInfinity;
        case FP_NORMAL:
            return isNegative ? NegativeNormal : PositiveNormal;
        case FP_SUBNORMAL:
            return isNegative ? NegativeDenormal : PositiveDenormal;
        case FP_ZERO:
            return isNegative ? NegativeZero : PositiveZero;
        default:
            return NotANumber;
    }
}

u16 FloatToHalf(f32 value) {
    constexpr u32 Sign = 0x8000, Infinity = 0x7C00, NotANumber = 0xFE00;
    constexpr int MantissaBits = 10, MinExponent = -14;
    if (std::isnan(value)) return NotANumber;
    const u32 sign = std::signbit(value) ? Sign : 0;
    if (std::isinf(value)) return static_cast<u16>(sign | Infinity);
    // `mantissa` still has the leading 1 of a normal number, which raises the exponent field by 1.
    const int exponent = std::max(std::ilogb(value), MinExponent);
    const auto mantissa = static_cast<u32>(std::ldexp(std::abs(value), MantissaBits - exponent));
    const u32 magnitude = (static_cast<u32>(exponent - MinExponent) << MantissaBits) + mantissa;
    return static_cast<u16>(sign | std::min(magnitude, Infinity - 1));
}

u32 FloatToUnorm8(f32 value) {
    return std::isnan(value) ? 0 : static_cast<u32>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
}

std::optional<PackedElement> PackIntegers(GpuFormat format, const std::array<u32, 4>& values) {
    const auto fields = std::ranges::find_if(FieldsOfFormats, [format](const ElementFields& each) {
        return format >= each.firstFormat && format <= each.lastFormat;
    });
    if (fields == std::end(FieldsOfFormats)) return std::nullopt;
    PackedElement element;
    u32 position = 0;
    for (u32 i = 0; i < values.size(); position += fields->bits[i++]) {
        const u32 value = values[fields->channels[i]] & ((1u << fields->bits[i]) - 1);
        if (value != 0) element.dwords[position / 32] |= value << position % 32;
    }
    element.size = position / 8;
    return element;
}

void PackClearColor(const ClearLanes& lanes, std::array<u32, 4>& color) {
    std::array<u32, 4> channels{};
    if (const Packing* packing = PackingOf(lanes.viewFormat)) {
        for (u32 i = 0; i < channels.size(); ++i) channels[i] = ConvertChannel(*packing, color, i);
    }
    WriteClearColorLanes(lanes, color, channels);
}

void WriteClearColorLanes(const ClearLanes& lanes, std::array<u32, 4>& color,
                          const std::array<u32, 4>& channels) {
    if (lanes.packMode != 1 && lanes.packMode != 2 && lanes.packMode != 4) return;
    const Packing* packing = PackingOf(lanes.viewFormat);
    const bool has10Bits = lanes.packMode == 4 && packing != nullptr && packing->bits == 10;
    const u32 step = has10Bits ? 10 : 32 / lanes.packMode;
    u32 dword = 0;
    for (u32 i = 0; i < lanes.packMode; ++i) dword |= channels[i] << i * step;
    if (lanes.laneFormat == F::R32G32B32A32_UINT) color.fill(dword);
    if (lanes.laneFormat == F::R16G16B16A16_UINT)
        color = {dword & 0xFFFF, dword >> 16, dword & 0xFFFF, dword >> 16};
}

}  // namespace BRIVO
