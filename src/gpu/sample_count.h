#pragma once

#include <bit>

#include "base/types.h"

namespace BRIVO {

// The code for 1, 2, 4, 8 or 16 samples in the GPU's fields. 0 for any other count.
constexpr u32 SampleCountCode(u32 samples) {
    return samples <= 16 && std::has_single_bit(samples) ? static_cast<u32>(std::countr_zero(samples)) : 0;
}

}  // namespace BRIVO
