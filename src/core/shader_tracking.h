#pragma once

#include <array>
#include <optional>

#include "base/types.h"

namespace BRIVO {

// Decides when a device builds variants of pipeline states for the values of their root arguments. By default
// never; nothing sets it yet.
struct ShaderTracking {
    // By `ddi::ShaderKind`, up to compute: the smallest benefit, by the compiler's estimate, for which a
    // value is tracked. Stages without a threshold are not tracked.
    std::array<std::optional<u32>, 6> thresholds;
    // Root constant-buffer views are tracked whatever these two say.
    bool tracksRootConstants = false;
    bool tracksTables = false;
    u32 maxVariants = 16;  // of one pipeline state
};

}  // namespace BRIVO
