#include "tests/passes/image.h"

#include <cmath>

namespace passes_test {

namespace {

using ddi::Format;

__extension__ using Half = _Float16;

constexpr u32 Alpha = 3;

bool IsSrgb(Format format) {
    return format == Format::R8G8B8A8_UNORM_SRGB || format == Format::B8G8R8A8_UNORM_SRGB;
}

// Where a channel lies in a texel.
struct Field {
    Field(Format format, u32 channel) : isSrgb(IsSrgb(format) && channel != Alpha) {
        const bool isBlueFirst = WithoutSrgb(format) == Format::B8G8R8A8_UNORM;
        isHalf = format == Format::R16G16B16A16_FLOAT;
        const u32 bits = isHalf ? 16 : format == Format::R10G10B10A2_UNORM ? 10 : 8;
        shift = bits * (isBlueFirst && channel != Alpha ? 2 - channel : channel);
        max = bits == 10 && channel == Alpha ? 3 : (1u << bits) - 1;
    }

    u32 In(u64 texel) const { return static_cast<u32>(texel >> shift) & max; }

    double Decode(u32 code) const {
        if (isHalf) return FromHalf(code);
        const double value = static_cast<double>(code) / max;
        if (!isSrgb) return value;
        return value <= 0.04045 ? value / 12.92 : std::pow((value + 0.055) / 1.055, 2.4);
    }

    u32 Encode(double value) const {
        if (isHalf) return ToHalf(value);
        value = std::fmin(std::fmax(value, 0), 1);
        if (isSrgb) value = value < 0.0031308 ? 12.92 * value : 1.055 * std::pow(value, 1 / 2.4) - 0.055;
        return static_cast<u32>(value * max + 0.5);
    }

    bool isSrgb, isHalf;
    u32 shift, max;
};

bool Differs(const Image& a, const Image& b, std::size_t texel, double share) {
    for (u32 channel = 0; channel < 4; ++channel) {
        const Field field(b.format, channel);
        const u32 code = field.In(a.texels[texel]), expected = field.In(b.texels[texel]);
        const u32 nearer = code > expected ? code - 1 : code < expected ? code + 1 : code;
        const double value = field.Decode(expected);
        const double allowed = channel == Alpha ? 0 : share * std::abs(value);
        if (channel == Alpha && code != expected) return true;
        if (!(std::abs(field.Decode(nearer) - value) <= allowed)) return true;
    }
    return false;
}

// A pseudo-random number from 0 to 1 that depends only on the arguments.
double Random(u32 x, u32 y, u32 which) {
    u64 bits = (u64{x} << 40 | u64{y} << 16 | which) + 1;
    for (int round = 0; round < 3; ++round) bits = (bits ^ bits >> 29) * 0x9E3779B97F4A7C15;
    return static_cast<double>(bits >> 40) / (1 << 24);
}

}  // namespace

Image::Image(Format ofFormat, u32 ofWidth, u32 ofHeight, const std::function<Color(u32, u32)>& paint)
    : format(ofFormat), width(ofWidth), height(ofHeight), texels(width * height) {
    for (u32 y = 0; y < height; ++y) {
        for (u32 x = 0; x < width; ++x) Set(x, y, paint(x, y));
    }
}

bool Image::Contains(i32 x, i32 y) const {
    return static_cast<u32>(x) < width && static_cast<u32>(y) < height;
}

Color Image::At(i32 x, i32 y) const {
    Color color{};
    if (!Contains(x, y)) return color;
    for (u32 channel = 0; channel < 4; ++channel) {
        const Field field(format, channel);
        color[channel] = field.Decode(field.In(texels[y * width + x]));
    }
    return color;
}

void Image::Set(i32 x, i32 y, const Color& color) {
    u64& texel = texels.at(y * width + x) = 0;
    for (u32 channel = 0; channel < 4; ++channel) {
        const Field field(format, channel);
        texel |= u64{field.Encode(color[channel])} << field.shift;
    }
}

Image Image::As(Format other) const {
    Image image = *this;
    image.format = other;
    return image;
}

Format WithoutSrgb(Format format) {
    if (format == Format::B8G8R8A8_UNORM_SRGB) return Format::B8G8R8A8_UNORM;
    return IsSrgb(format) ? Format::R8G8B8A8_UNORM : format;
}

u32 ToHalf(double value) {
    return std::bit_cast<u16>(static_cast<Half>(value));
}

double FromHalf(u32 bits) {
    return std::bit_cast<Half>(static_cast<u16>(bits));
}

u32 CountDifferences(const Image& a, const Image& b) {
    u32 count = 0;
    for (std::size_t texel = 0; texel < a.texels.size(); ++texel) count += Differs(a, b, texel, 0);
    return count;
}

testing::AssertionResult IsNear(const Image& image, const Image& expected, double share) {
    for (u32 texel = 0; texel < image.texels.size(); ++texel) {
        if (!Differs(image, expected, texel, share)) continue;
        const u32 x = texel % image.width, y = texel / image.width;
        return testing::AssertionFailure()
               << "(" << x << ", " << y << ") is " << testing::PrintToString(image.At(x, y)) << " and not "
               << testing::PrintToString(expected.At(x, y));
    }
    return testing::AssertionSuccess();
}

Image Draw(const Picture& picture, Format format, u32 width, u32 height, u32 samples) {
    return {format, width, height, [&](u32 x, u32 y) {
                Color mean{};
                for (u32 i = 0; i < samples * samples; ++i) {
                    const Color color =
                        picture(x + (i % samples + 0.5) / samples, y + (i / samples + 0.5) / samples);
                    for (u32 channel = 0; channel < 4; ++channel)
                        mean[channel] += color[channel] / (samples * samples);
                }
                return mean;
            }};
}

Picture Bands(double slope, double thickness, bool isSteep) {
    return [=](double x, double y) {
        const double across = isSteep ? x + slope * y : y + slope * x;
        const bool isLight = static_cast<i64>(std::floor(across / thickness)) % 2 == 0;
        return isLight ? Color{0.9, 0.8, 0.6, 1} : Color{0.05, 0.1, 0.2, 0.4};
    };
}

Picture Shapes() {
    return [](double x, double y) -> Color {
        if (std::abs(std::hypot(x - 20, y - 19) - 14) < 0.8) return {1, 1, 0.2, 1};
        if (std::hypot(x - 52, y - 30) < 17.3) return {0.3, 0.9, 0.5, 0.7};
        if (std::abs(y - 0.21 * x - 33) < 0.6) return {1, 0.4, 0.9, 0};
        if (std::abs(x + 0.13 * y - 41) < 0.5 || std::abs(x - y - 8) < 0.7) return {0.6, 0.7, 1, 0.3};
        if (static_cast<int>(x) % 11 == 3 && static_cast<int>(y) % 13 == 0) return {1, 1, 1, 1};
        return {0.02 + x / 900, 0.03 + y / 900, 0.1, 1};
    };
}

Picture Noise(double share, double brightness) {
    return [=](double x, double y) -> Color {
        const auto random = [&](u32 which) {
            return Random(static_cast<u32>(x), static_cast<u32>(y), which);
        };
        if (random(4) >= share) return {0.1, 0.1, 0.1, 1};
        return {brightness * random(0), brightness * random(1), brightness * random(2), random(3)};
    };
}

}  // namespace passes_test
