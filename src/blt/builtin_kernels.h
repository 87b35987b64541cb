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
        CopyShiftedBytes = 18,  // reads as many bytes before its source as the vertices say
        CopySamples = 22,
        // In the buffer, the samples of a texel stand side by side.
        CopySamplesToBuffer = 26,
        CopySamplesFromBuffer = 30,
        // Groups of four: for 8 and 16 pixels, none, and for 32 pixels.
        FirstResolve = 36,
        LastResolve = 211,
        CopyFromVolume = 213,  // the vertices name the depth slice
        None = BuiltinKernelCount,
    };
};

// How many pixels one thread of a kernel works on.
enum class DispatchWidthCode : u8 { Pixels32 = 1, Pixels16, Pixels8 };

struct BuiltinKernelRecord {
    std::span<const std::byte> binary;  // empty where the table has no kernel
    DispatchWidthCode width;
    u8 grfStart;  // the first register of a thread's input
};

extern const std::array<BuiltinKernelRecord, BuiltinKernelCount> BuiltinKernelTable;

}  // namespace BRIVO
