#pragma once

#include <array>

#include "base/types.h"

namespace sim {

// Red, green, blue and alpha as a kernel holds them: the bits of floats, or integers.
using Channels = std::array<u32, 4>;
// An element as it lies in memory, from its first byte on.
using ElementBytes = std::array<u8, 16>;

// How the elements of an uncompressed format of the GPU are converted.
struct ElementFormat {
    enum class Number { Float, Unorm, Srgb, Snorm, Uint, Sint };

    u32 code;
    Number number;
    const char* order;  // of the fields from the lowest bit on; X is unused
    std::array<u8, 4> bits;

    // Throws GpuFault for a code without a conversion.
    static const ElementFormat& Of(u32 code);

    u32 Size() const { return (bits[0] + bits[1] + bits[2] + bits[3]) / 8u; }
    bool IsInteger() const { return number == Number::Uint || number == Number::Sint; }
    bool HasLosslessCompression() const;
    u32 One() const;

    // Channels that the format lacks read as 0, alpha as 1.
    Channels Decode(const ElementBytes& element) const;
    // Rounds to the nearest value and clamps to the format's range.
    ElementBytes Encode(const Channels& channels) const;
};

u32 FloatToHalf(f32 value);
f32 HalfToFloat(u32 bits);

}  // namespace sim
