#pragma once

#include <array>
#include <optional>

#include "gpu/gpu_format.h"

// Converts a clear color to the bits that a format stores, which a kernel writes through an integer view.

namespace BRIVO {

enum class FloatClass {
    NegativeInfinity,
    NegativeNormal,
    NegativeDenormal,
    NegativeZero,
    PositiveZero,
    PositiveDenormal,
    PositiveNormal,
    PositiveInfinity,
    NotANumber,
};
FloatClass ClassifyFloatValue(f32 value);

// Rounds toward zero, so that no finite value becomes infinite.
u16 FloatToHalf(f32 value);
u32 FloatToUnorm8(f32 value);

// An element whose channels hold the low bits of integers, without conversion. PackIntegers returns none for
// a format with channels of 32 bits, which takes the integers as they are.
struct PackedElement {
    std::array<u32, 4> dwords{};
    u32 size = 0;  // in bytes
};
std::optional<PackedElement> PackIntegers(GpuFormat format, const std::array<u32, 4>& values);

// How a clear color is packed into a texel of unsigned lanes.
struct ClearLanes {
    GpuFormat viewFormat;
    GpuFormat laneFormat;  // four unsigned lanes of 32 or of 16 bits
    u32 packMode;          // how many channels fit in 32 bits: 1, 2 or 4
};

// Converts `color`, which holds the bits of floats, to the view's format and packs it into the lanes.
void PackClearColor(const ClearLanes& lanes, std::array<u32, 4>& color);
// Packs `channels`, which are converted already, and stores the lanes in `color`. Leaves `color` unchanged if
// the lane format or the pack mode is none of the above.
void WriteClearColorLanes(const ClearLanes& lanes, std::array<u32, 4>& color,
                          const std::array<u32, 4>& channels);

}  // namespace BRIVO
