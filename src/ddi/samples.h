#pragma once

#include "base/types.h"

namespace ddi {

struct SampleDescription {
    static constexpr u32 StandardPattern = 0xFFFFFFFF, CenterPattern = 0xFFFFFFFE;  // of `quality`
    u32 count;
    u32 quality;
};

}  // namespace ddi
