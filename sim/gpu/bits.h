#pragma once

#include "base/types.h"

// The simulated GPU decodes commands with `FieldAt`. With the driver's field declarations, it would share the
// driver's mistakes.

namespace sim {

inline constexpr u64 AddressMask = (u64{1} << 48) - 1;

// The `width` bits of a word from `first` on.
constexpr u32 FieldAt(u32 word, u32 first, u32 width) {
    return word >> first & ~0u >> (32 - width);
}

}  // namespace sim
