#pragma once

#include <span>

#include "base/types.h"

// The kernels of the sharpening pass: one thread for each pixel.
//
//     t0, u0  the image                 b0  the strength, a float from 0 to 1
//     t1, u1  the intermediate texture

namespace BRIVO::AuxPassB {

enum class Kernel : u32 {
    Sharpen,          // t0 to u1
    CopyBack,         // t1 to u0
    SharpenAndEncode  // for sRGB images, which are written through a view that does not encode
};
inline constexpr u32 KernelCount = 3;

inline constexpr u32 GroupSide = 32;  // in pixels

// The kernel's token stream.
std::span<const u32> CodeOf(Kernel kernel);

}  // namespace BRIVO::AuxPassB
