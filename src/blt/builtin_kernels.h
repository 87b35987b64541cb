#pragma once

#include <span>

#include "core/kernel_binary_cache.h"

// The pixel shaders of clears, copies and resolves, by number.

namespace BRIVO {

struct BuiltinKernel {
    enum : u32 {
        ClearTiled = 1,
        ClearLinear = 4,
        Copy = 11,
        CopyShiftedBytes = 18,  // starts reading N bytes before its source surface; the vertices hold N
        CopySamples = 22,
        // Copies between a multisampled texture and a buffer, in which the samples of a texel lie side by
        // side.
        CopySamplesToBuffer = 26,
        CopySamplesFromBuffer = 30,
        // Resolve kernels come in groups of four entries, by the pixels of a thread: 8, 16, an empty entry,
        // and 32.
        FirstResolve = 36,
        LastResolve = 211,
        CopyFromVolume = 213,  // the vertices hold the depth slice
        None = BuiltinKernelCount,
    };
};

// How many pixels one thread of a kernel works on.
enum class DispatchWidthCode : u8 { Pixels32 = 1, Pixels16, Pixels8 };

struct BuiltinKernelRecord {
    std::span<const std::byte> binary;  // empty if there is no such kernel
    DispatchWidthCode width;
    u8 grfStart;  // the first register of a thread's input
};

extern const std::array<BuiltinKernelRecord, BuiltinKernelCount> BuiltinKernelTable;

}  // namespace BRIVO
