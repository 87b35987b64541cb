#pragma once

#include <vector>

#include "siblings/compiler_adapter.h"

namespace BRIVO {

// What a kernel from the OpenCL interface asks of the driver.
struct KernelNeeds {
    bool argumentsComeFirst = false;
    bool hasStatelessBuffers = false;
    bool hasStatefulBuffers = false;
    std::vector<siblings::DataParameterToken> workSizes;  // in the order of the list
};

// The list may come from a precompiled kernel of the application: it ends with the first token that is not
// whole.
KernelNeeds ScanKernelPatchTokens(const siblings::KernelBinaryRecord& kernel);

}  // namespace BRIVO
