#pragma once

#include <array>
#include <cstddef>

#include "base/types.h"

namespace BRIVO {

// What the GPU keeps of a compressed render target. Lists run in an order that nobody knows when they are
// recorded, so only commands read and write it.
struct AuxStateRecord {
    static constexpr u32 FastCleared = 0xFEEDCAFE;

    u32 marker;                     // FastCleared until that clear is resolved
    u32 isCompressed;               // 1: a write may have left lossless compression behind
    std::array<u32, 2> surface;     // how the surface state of that clear or write began; no resolve reads it
    std::array<u32, 4> clearColor;  // of the last fast clear
    u32 unused[4];
    u64 markerOrFlag;  // on its way from the arithmetic unit to the predicate
};
static_assert(offsetof(AuxStateRecord, clearColor) == 16 && offsetof(AuxStateRecord, markerOrFlag) == 48);

}  // namespace BRIVO
