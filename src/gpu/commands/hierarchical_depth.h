#pragma once

#include "gpu/field.h"

namespace BRIVO {

// Clears or resolves a rectangle of the bound depth buffer without a draw. Each must be followed by a flush
// with a write, and a series of them by `None()`.
struct CmdHierDepthOperation : Command<0x78520003, 5> {
    static constexpr Field Samples{1, 13, 3};  // log2 of their number
    static constexpr Field Stencil{1, 16, 8}, IsWholeSurface{1, 25, 1};
    static constexpr Field ResolvesHierarchy{1, 27, 1}, ResolvesDepth{1, 28, 1};
    static constexpr Field ClearsDepth{1, 30, 1}, ClearsStencil{1, 31, 1};
    static constexpr Field Left{2, 0, 16}, Top{2, 16, 16}, Right{3, 0, 16}, Bottom{3, 16, 16};
    static constexpr Field SampleMask{4, 0, 16};

    static constexpr CmdHierDepthOperation None() {
        CmdHierDepthOperation none;
        none.Put(SampleMask, ~0u);
        return none;
    }
};

}  // namespace BRIVO
