#include "sim/gpu/element_format.h"

#include <algorithm>
#include <cmath>
#include <string_view>

#include "sim/gpu/memory.h"

namespace sim {

namespace {

using enum ElementFormat::Number;

// clang-format off
constexpr ElementFormat Formats[] = {
    {0x000, Float, "RGBA", {32, 32, 32, 32}}, {0x001, Sint, "RGBA", {32, 32, 32, 32}},
    {0x002, Uint, "RGBA", {32, 32, 32, 32}},
    {0x040, Float, "RGB", {32, 32, 32}}, {0x041, Sint, "RGB", {32, 32, 32}}, {0x042, Uint, "RGB", {32, 32, 32}},
    {0x080, Unorm, "RGBA", {16, 16, 16, 16}}, {0x081, Snorm, "RGBA", {16, 16, 16, 16}},
    {0x082, Sint, "RGBA", {16, 16, 16, 16}}, {0x083, Uint, "RGBA", {16, 16, 16, 16}},
    {0x084, Float, "RGBA", {16, 16, 16, 16}},
    {0x085, Float, "RG", {32, 32}}, {0x086, Sint, "RG", {32, 32}}, {0x087, Uint, "RG", {32, 32}},
    {0x0C0, Unorm, "BGRA", {8, 8, 8, 8}}, {0x0C1, Srgb, "BGRA", {8, 8, 8, 8}},
    {0x0C2, Unorm, "RGBA", {10, 10, 10, 2}}, {0x0C4, Uint, "RGBA", {10, 10, 10, 2}},
    {0x0C7, Unorm, "RGBA", {8, 8, 8, 8}}, {0x0C8, Srgb, "RGBA", {8, 8, 8, 8}}, {0x0C9, Snorm, "RGBA", {8, 8, 8, 8}},
    {0x0CA, Sint, "RGBA", {8, 8, 8, 8}}, {0x0CB, Uint, "RGBA", {8, 8, 8, 8}},
    {0x0CC, Unorm, "RG", {16, 16}}, {0x0CD, Snorm, "RG", {16, 16}}, {0x0CE, Sint, "RG", {16, 16}},
    {0x0CF, Uint, "RG", {16, 16}}, {0x0D0, Float, "RG", {16, 16}},
    {0x0D3, Float, "RGB", {11, 11, 10}},
    {0x0D6, Sint, "R", {32}}, {0x0D7, Uint, "R", {32}}, {0x0D8, Float, "R", {32}},
    {0x0D9, Unorm, "RX", {24, 8}},
    {0x0E9, Unorm, "BGRX", {8, 8, 8, 8}}, {0x0EA, Srgb, "BGRX", {8, 8, 8, 8}},
    {0x100, Unorm, "BGR", {5, 6, 5}}, {0x102, Unorm, "BGRA", {5, 5, 5, 1}}, {0x104, Unorm, "BGRA", {4, 4, 4, 4}},
    {0x106, Unorm, "RG", {8, 8}}, {0x107, Snorm, "RG", {8, 8}}, {0x108, Sint, "RG", {8, 8}},
    {0x109, Uint, "RG", {8, 8}},
    {0x10A, Unorm, "R", {16}}, {0x10B, Snorm, "R", {16}}, {0x10C, Sint, "R", {16}}, {0x10D, Uint, "R", {16}},
    {0x10E, Float, "R", {16}},
    {0x140, Unorm, "R", {8}}, {0x141, Snorm, "R", {8}}, {0x142, Sint, "R", {8}}, {0x143, Uint, "R", {8}},
    {0x144, Unorm, "A", {8}},
};
// The driver compresses no textures of the formats 0x0C7 and 0x0C8. They are listed because copies and draws
// use them for compressed textures of the other formats in their group.
constexpr u32 LosslesslyCompressed[] = {
    0x000, 0x001, 0x002, 0x080, 0x081, 0x082, 0x083, 0x085, 0x086, 0x087,
    0x0C7, 0x0C8, 0x0C9, 0x0CA, 0x0CB, 0x0CC, 0x0CD, 0x0CE, 0x0CF, 0x0D0};
// clang-format on

constexpr u32 Alpha = 3;

u32 MaskOf(u32 bits) {
    return static_cast<u32>((u64{1} << bits) - 1);
}

u32 BitsOf(double value) {
    return std::bit_cast<u32>(static_cast<f32>(value));
}

// Floats of 16, 11 and 10 bits: all have five bits of exponent, and only the first has a sign.
constexpr int SmallestExponent = -14;
constexpr u32 InfiniteExponent = 31, HalfMantissa = 10, HalfSign = 0x8000;

u32 EncodeMagnitude(f32 value, u32 mantissaBits) {
    const u32 infinity = InfiniteExponent << mantissaBits;
    if (std::isnan(value)) return infinity | MaskOf(mantissaBits);
    if (std::isinf(value) && value > 0) return infinity;
    if (value <= 0) return 0;
    const int exponent = std::max(std::ilogb(value), SmallestExponent);
    const double steps = std::nearbyint(std::ldexp(value, static_cast<int>(mantissaBits) - exponent));
    // The leading 1 of the mantissa carries into the exponent. Values that are too large become the largest
    // finite number.
    const u32 bits =
        (static_cast<u32>(exponent - SmallestExponent) << mantissaBits) + static_cast<u32>(steps);
    return std::min(bits, infinity - 1);
}

f32 DecodeMagnitude(u32 bits, u32 mantissaBits) {
    const u32 exponent = bits >> mantissaBits, mantissa = bits & MaskOf(mantissaBits);
    if (exponent == InfiniteExponent) return mantissa == 0 ? INFINITY : NAN;
    const u32 steps = exponent == 0 ? mantissa : mantissa + (1u << mantissaBits);
    return std::ldexp(static_cast<f32>(steps),
                      static_cast<int>(std::max(exponent, 1u) - 1 - mantissaBits) + SmallestExponent);
}

double SrgbToLinear(double value) {
    return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
}

double LinearToSrgb(double value) {
    return value <= 0.0031308 ? value * 12.92 : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
}

u32 DecodeField(ElementFormat::Number number, u32 bits, u32 field) {
    const i32 withSign = static_cast<i32>(field << (32 - bits)) >> (32 - bits);
    switch (number) {
        case Float:
            if (bits == 32) return field;
            return BitsOf(bits == 16 ? HalfToFloat(field) : DecodeMagnitude(field, bits - 5));
        case Unorm:
            return BitsOf(static_cast<double>(field) / MaskOf(bits));
        case Srgb:
            return BitsOf(SrgbToLinear(static_cast<double>(field) / MaskOf(bits)));
        case Snorm:
            return BitsOf(std::max(static_cast<double>(withSign) / MaskOf(bits - 1), -1.0));
        case Sint:
            return static_cast<u32>(withSign);
        case Uint:
            break;
    }
    return field;
}

u32 EncodeField(ElementFormat::Number number, u32 bits, u32 channel) {
    const f32 value = std::bit_cast<f32>(channel);
    const double clamped = std::isnan(value) ? 0 : std::clamp<double>(value, number == Snorm ? -1 : 0, 1);
    const i32 maxSigned = static_cast<i32>(MaskOf(bits - 1));
    switch (number) {
        case Float:
            if (bits == 32) return channel;
            return bits == 16 ? FloatToHalf(value) : EncodeMagnitude(value, bits - 5);
        case Unorm:
            return static_cast<u32>(std::lround(clamped * MaskOf(bits)));
        case Srgb:
            return static_cast<u32>(std::lround(LinearToSrgb(clamped) * MaskOf(bits)));
        case Snorm:
            return static_cast<u32>(std::lround(clamped * maxSigned)) & MaskOf(bits);
        case Sint:
            return static_cast<u32>(std::clamp(static_cast<i32>(channel), -maxSigned - 1, maxSigned)) &
                   MaskOf(bits);
        case Uint:
            break;
    }
    return std::min(channel, MaskOf(bits));
}

// No field crosses a dword.
template <class Visit>
void ForEachField(const ElementFormat& format, Visit&& visit) {
    u32 position = 0;
    for (u32 i = 0; format.order[i] != 0; position += format.bits[i++]) {
        const std::size_t channel = std::string_view("RGBA").find(format.order[i]);
        if (channel == std::string_view::npos) continue;
        const bool isLinear = format.number == Srgb && channel == Alpha;
        visit(channel, isLinear ? Unorm : format.number, format.bits[i], position / 32, position % 32);
    }
}

}  // namespace

const ElementFormat& ElementFormat::Of(u32 code) {
    const auto format = std::ranges::find(Formats, code, &ElementFormat::code);
    if (format == std::end(Formats)) throw GpuFault("A kernel cannot convert the format " + Hex(code) + ".");
    return *format;
}

bool ElementFormat::HasLosslessCompression() const {
    return std::ranges::find(LosslesslyCompressed, code) != std::end(LosslesslyCompressed);
}

u32 ElementFormat::One() const {
    return IsInteger() ? 1 : BitsOf(1);
}

Channels ElementFormat::Decode(const ElementBytes& element) const {
    const auto dwords = std::bit_cast<std::array<u32, 4>>(element);
    Channels channels{0, 0, 0, One()};
    ForEachField(*this, [&](std::size_t channel, Number kind, u32 width, u32 dword, u32 shift) {
        channels[channel] = DecodeField(kind, width, dwords[dword] >> shift & MaskOf(width));
    });
    return channels;
}

ElementBytes ElementFormat::Encode(const Channels& channels) const {
    std::array<u32, 4> dwords{};
    ForEachField(*this, [&](std::size_t channel, Number kind, u32 width, u32 dword, u32 shift) {
        dwords[dword] |= EncodeField(kind, width, channels[channel]) << shift;
    });
    return std::bit_cast<ElementBytes>(dwords);
}

u32 FloatToHalf(f32 value) {
    return (std::signbit(value) ? HalfSign : 0) | EncodeMagnitude(std::abs(value), HalfMantissa);
}

f32 HalfToFloat(u32 bits) {
    const f32 magnitude = DecodeMagnitude(bits & (HalfSign - 1), HalfMantissa);
    return (bits & HalfSign) != 0 ? -magnitude : magnitude;
}

}  // namespace sim
