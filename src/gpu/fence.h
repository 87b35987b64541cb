#pragma once

#include "ddi/callbacks.h"

namespace BRIVO {

// Makes the next work of `context` wait until the fence has reached the value.
inline void WaitForFenceFromGpu(const ddi::KernelCallbacks& kernel, u64 runtimeDevice, u64 context, u32 fence,
                                u64 value) {
    const ddi::WaitFromGpuArguments request{
        .context = context, .count = 1, .fences = &fence, .values = &value};
    ThrowIfFailed(kernel.WaitFromGpu(runtimeDevice, &request));
}

}  // namespace BRIVO
