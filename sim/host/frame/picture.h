#pragma once

#include <vector>

#include "base/types.h"

namespace frame {

// Pixels are R8G8B8A8, red in the lowest byte.
struct Picture {
    u32 width = 0;
    u32 height = 0;
    std::vector<u32> pixels;

    u32& At(u32 x, u32 y) { return pixels[y * width + x]; }
    u32 At(u32 x, u32 y) const { return pixels[y * width + x]; }
};

inline constexpr u32 Transparent = 0;

// A sun, two mountains and a sail on a transparent background. No pixel is blended with its neighbors.
Picture HardEdgedPicture(u32 width, u32 height);

}  // namespace frame
