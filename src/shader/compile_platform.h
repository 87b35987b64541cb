#pragma once

#include "siblings/compiler.h"

// How the driver describes the GPU to the shader compiler and to the compiler adapter.

namespace BRIVO {

inline constexpr u32 UnnamedPlatform = 0x7FFFFFFE;

// Returns the platform to compile for: two products are treated as a third one. The adapter's own description
// keeps their real codes.
inline ddi::PlatformDescription PlatformToCompileFor(ddi::PlatformDescription platform) {
    if (platform.platformCode == UnnamedPlatform || platform.platformCode == 1277) {
        platform.platformCode = 1274;
        platform.productFamily = 3081;
    }
    return platform;
}

inline siblings::CompilerPlatformArgs PlatformArgsOf(const ddi::FrontEndAdapterBlock& block,
                                                     u32 profileFlags) {
    siblings::CompilerPlatformArgs arguments{.profileFlags = profileFlags};
    std::memcpy(arguments.hardware, block.hardware, sizeof arguments.hardware);
    std::memcpy(arguments.features, block.features, sizeof arguments.features);
    return arguments;
}

}  // namespace BRIVO
