#include "blt/clear_value.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace BRIVO {

namespace {

enum class Number { Unorm, Snorm, Uint, Sint, Half, RoundedUnorm8, Alpha8, Bits };

struct Packing {
    std::array<u16, 5> formats;  // 0 is none
    Number number;
    u8 bits;
};

constexpr u32 Lanes32 = 0x002, Lanes16 = 0x083;
constexpr u32 Alpha = 3;

constexpr Packing Packings[] = {
    {{0x080, 0x0CC, 0x10A}, Number::Unorm, 16},
    {{0x081, 0x0CD, 0x10B}, Number::Snorm, 16},
    {{0x082, 0x0CE, 0x10C}, Number::Sint, 16},
    {{0x083, 0x0CF, 0x10D}, Number::Uint, 16},
    {{0x084, 0x0D0, 0x10E}, Number::Half, 16},
    {{0x0C0, 0x0C7, 0x0E9, 0x106, 0x140}, Number::RoundedUnorm8, 8},
    {{0x0C2}, Number::Unorm, 10},
    {{0x0C4}, Number::Uint, 10},
    {{0x0C9, 0x107, 0x141}, Number::Snorm, 8},
    {{0x0CA, 0x108, 0x142}, Number::Sint, 8},
    {{0x0CB, 0x109, 0x143}, Number::Uint, 8},
    {{0x144}, Number::Alpha8, 8},
    {{0x0D7, 0x1FF}, Number::Bits, 32},
};

// The fields of an element from its lowest bit up: their sizes, and which channels they are.
struct ElementFields {
    u16 firstFormat, lastFormat;
    std::array<u8, 4> bits;
    std::array<u8, 4> channels{0, 1, 2, 3};
};

constexpr ElementFields FieldsOfFormats[] = {
    {0x080, 0x084, {16, 16, 16, 16}},
    {0x0C0, 0x0C1, {8, 8, 8, 8}, {2, 1, 0, 3}},
    {0x0C2, 0x0C4, {10, 10, 10, 2}},
    {0x0C7, 0x0CB, {8, 8, 8, 8}},
    {0x0CC, 0x0D0, {16, 16}},
    {0x0D3, 0x0D3, {11, 11, 10}},
    {0x0E9, 0x0EA, {8, 8, 8, 8}, {2, 1, 0, 3}},
    {0x100, 0x100, {5, 6, 5}, {2, 1, 0}},
    {0x102, 0x102, {5, 5, 5, 1}, {2, 1, 0, 3}},
    {0x104, 0x104, {4, 4, 4, 4}, {2, 1, 0, 3}},
    {0x106, 0x109, {8, 8}},
    {0x10A, 0x10E, {16}},
    {0x140, 0x143, {8}},
    {0x144, 0x144, {8}, {3}},
};

const Packing* PackingOf(u32 format) {
    for (const Packing& packing : Packings) {
        if (format != 0 && std::ranges::count(packing.formats, format) != 0) return &packing;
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
    const f32 most = static_cast<f32>(mask), mostSigned = static_cast<f32>(mask / 2);
    switch (packing.number) {
        case Number::Unorm:
            return Truncate(value, 0, 1, most);
        case Number::Snorm:
            return Truncate(value, -1, 1, mostSigned) & mask;
        case Number::Uint:
            return Truncate(value, 0, most, 1);
        case Number::Sint:
            return Truncate(value, -mostSigned - 1, mostSigned, 1) & mask;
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
    constexpr int MantissaBits = 10, LeastExponent = -14;
    if (std::isnan(value)) return NotANumber;
    const u32 sign = std::signbit(value) ? Sign : 0;
    if (std::isinf(value)) return static_cast<u16>(sign | Infinity);
    // The leading 1 of the mantissa adds itself to the exponent.
    const int exponent = std::max(std::ilogb(value), LeastExponent);
    const auto mantissa = static_cast<u32>(std::ldexp(std::abs(value), MantissaBits - exponent));
    const u32 magnitude = (static_cast<u32>(exponent - LeastExponent) << MantissaBits) + mantissa;
    return static_cast<u16>(sign | std::min(magnitude, Infinity - 1));
}

u32 FloatToUnorm8(f32 value) {
    return std::isnan(value) ? 0 : static_cast<u32>(std::clamp(value, 0.0f, 1.0f) * 255 + 0.5f);
}

std::optional<PackedElement> PackIntegers(u32 format, const std::array<u32, 4>& values) {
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
    if (lanes.laneFormat == Lanes32) color.fill(dword);
    if (lanes.laneFormat == Lanes16) color = {dword & 0xFFFF, dword >> 16, dword & 0xFFFF, dword >> 16};
}

}  // namespace BRIVO
