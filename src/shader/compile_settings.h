#pragma once

#include "base/types.h"

namespace BRIVO {

// What an adapter adds to every compile.
struct CompileSettings {
    i64 moduleStamps[2]{};            // of the front end's and the compiler's file; part of the cache keys
    bool widensKnownShaders = false;  // compiles `ForcedSimd32Shaders` with 32 lanes; from the profile
    u64 instrumentationContext = 0;   // 0 without an instrumentation tool
    bool isInstrumented = false;
    // Whether the compiler must be told if conservative rasterization culls back faces.
    bool hasConservativeCullRule = false;
    f32 scale = 1;  // from the control panel
};

}  // namespace BRIVO
