#pragma once

#include "base/types.h"

namespace BRIVO {

// The settings that an adapter's compiles have in common.
struct CompileSettings {
    i64 moduleStamps[2]{};  // change times of the front end's and the compiler's files; part of cache keys
    bool widensKnownShaders = false;  // compiles `ForcedSimd32Shaders` with 32 lanes; from the profile
    u64 instrumentationContext = 0;   // 0 without an instrumentation tool
    bool isInstrumented = false;
    // Whether the compiler must be told if conservative rasterization culls back faces.
    bool hasConservativeCullRule = false;
    f32 scale = 1;  // from the control panel
};

}  // namespace BRIVO
