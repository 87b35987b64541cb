#pragma once

#include <vector>

#include "siblings/compiler_adapter.h"

namespace BRIVO {

// What a kernel from the OpenCL interface needs from the driver.
struct KernelNeeds {
    bool argumentsComeFirst = false;
    bool hasStatelessBuffers = false;
    bool hasStatefulBuffers = false;
    std::vector<siblings::DataParameterToken> workSizes;  // in the order of the patch tokens
};

// Reads the kernel's list of patch tokens up to the first incomplete one. A precompiled kernel's list comes
// from the application.
KernelNeeds ScanKernelPatchTokens(const siblings::KernelBinaryRecord& kernel);

}  // namespace BRIVO
