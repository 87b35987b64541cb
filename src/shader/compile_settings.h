#pragma once

#include "base/types.h"

namespace BRIVO {

// What an adapter adds to every compile.
struct CompileSettings {
    i64 moduleStamps[2]{};  // of the front end's and the compiler's file: new modules make new programs
    bool widensKnownShaders = false;  // a switch of the application's profile
    u64 instrumentationContext = 0;   // 0 without a tool
    bool isInstrumented = false;
    bool hasConservativeCullRule = false;  // the compiler is told of conservative drawing without back faces
    f32 scale = 1;                         // from the control panel
};

}  // namespace BRIVO
