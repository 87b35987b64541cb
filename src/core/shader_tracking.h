#pragma once

#include <array>
#include <optional>

#include "base/types.h"

namespace BRIVO {

// When a device builds variants of pipeline states for the values of their root arguments. Never, as it
// starts: nothing sets it yet.
struct ShaderTracking {
    // By `ddi::ShaderKind`, up to compute: the least that knowing a value has to be worth, by the compiler's
    // estimate. Stages without one are not tracked.
    std::array<std::optional<u32>, 6> thresholds;
    // Root constant-buffer views are tracked in any case.
    bool tracksRootConstants = false;
    bool tracksTables = false;
    u32 mostVariants = 16;  // of one pipeline state
};

}  // namespace BRIVO
