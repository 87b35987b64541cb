#pragma once

#include <array>
#include <cstddef>

#include "base/types.h"

namespace BRIVO {

// What the GPU remembers about a compressed render target. Only GPU commands read and write it: while lists
// are recorded, the order in which they will run is unknown.
struct AuxStateRecord {
    static constexpr u32 FastCleared = 0xFEEDCAFE;

    u32 marker;                     // `FastCleared` from a fast clear until that is resolved
    u32 isCompressed;               // 1: a write may have left lossless compression behind
    std::array<u32, 2> surface;     // the start of the surface state of the last clear or write; never read
    std::array<u32, 4> clearColor;  // of the last fast clear
};
static_assert(offsetof(AuxStateRecord, clearColor) == 16);

}  // namespace BRIVO
