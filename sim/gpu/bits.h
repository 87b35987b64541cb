#pragma once

#include "base/types.h"

// The simulated GPU decodes commands with these functions. With the driver's field declarations, it would
// share the driver's mistakes.

namespace sim {

inline constexpr u64 AddressMask = (u64{1} << 48) - 1;

// The bits from `low` to `high`, both included.
constexpr u32 Bits(u32 word, u32 low, u32 high) {
    return word >> low & ((2u << (high - low)) - 1);
}

constexpr u32 FieldAt(u32 word, u32 first, u32 count) {
    return Bits(word, first, first + count - 1);
}

}  // namespace sim
