#pragma once

#include "blt/builtin_kernels.h"

// These functions return the kernel for a resolve of this many samples, or BuiltinKernel::None if there is
// none. `alternate` selects the second entry for 16 pixels, which is always empty.

namespace BRIVO {

enum class ResolveOperation : u32 { Average, Minimum, Maximum };

// For floating-point and normalized formats.
u32 SelectResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                        bool hasMultisampleControl, bool alternate = false);
// For integers, which have no average.
u32 SelectIntegerResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                               bool alternate = false);
// For depths of 24 bits.
u32 SelectDepthResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                             bool alternate = false);

}  // namespace BRIVO
