#pragma once

#include <array>
#include <optional>

#include "base/types.h"

// A clear color as the bits that a format stores, for a kernel that writes them through a view of plain
// lanes.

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

// An element whose channels hold the low bits of integers as they are, whatever the format makes of them.
// None for a format with channels of 32 bits: it takes the integers themselves.
struct PackedElement {
    std::array<u32, 4> dwords{};
    u32 size = 0;
};
std::optional<PackedElement> PackIntegers(u32 format, const std::array<u32, 4>& values);

// Formats are the GPU's codes.
struct ClearLanes {
    u32 viewFormat;
    u32 laneFormat;  // four unsigned lanes of 32 or of 16 bits
    u32 packMode;    // the channels in 32 bits: 1, 2 or 4
};

// Both leave `color` as it is for other lanes and modes. PackClearColor finds the bits of four floats in it.
void PackClearColor(const ClearLanes& lanes, std::array<u32, 4>& color);
void WriteClearColorLanes(const ClearLanes& lanes, std::array<u32, 4>& color,
                          const std::array<u32, 4>& channels);

}  // namespace BRIVO
