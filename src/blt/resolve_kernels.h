#pragma once

#include "blt/builtin_kernels.h"

// The kernel for a resolve of so many samples. BuiltinKernel::None where there is none. `alternate` asks for
// the second kernel of 16 pixels, whose places the table leaves empty.

namespace BRIVO {

enum class ResolveOperation : u32 { Average, Minimum, Maximum };

// For floating-point and normalized formats.
u32 SelectResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                        bool hasMultisampleControl, bool alternate = false);
// Integers have no average.
u32 SelectIntegerResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                               bool alternate = false);
// For depths of 24 bits.
u32 SelectDepthResolveKernel(u32 sampleCount, ResolveOperation operation, DispatchWidthCode width,
                             bool alternate = false);

}  // namespace BRIVO
