#pragma once

#include "ddi/rect.h"

// The arguments of clears, discards and resolves.

namespace ddi {

struct ClearFlags {
    static constexpr u32 Depth = 1;
    static constexpr u32 Stencil = 2;
};

struct DiscardRegion {
    u32 rectCount;
    const Rect* rects;
    u32 firstSubresource;
    u32 subresourceCount;
};

enum class ResolveMode : u32 { Decompress, Minimum, Maximum, Average, EncodeFeedback, DecodeFeedback };

}  // namespace ddi
