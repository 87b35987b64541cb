#include "sim/host/frame/picture.h"

#include <cmath>

namespace frame {

namespace {

constexpr u32 Sun = 0xFF50C8F0, FarMountain = 0xFF8C6E5A, NearMountain = 0xFF3C4628, Sail = 0xFFE6EBEB;

// Both coordinates start in the upper left corner. Their unit is the height of the picture.
u32 ColorAt(f32 x, f32 y) {
    if (x > 0.22f && y < 0.9f && x - 0.22f < (y - 0.3f) * 0.3f) return Sail;
    if (y > 0.6f + std::abs(x - 1.05f) * 0.27f) return NearMountain;
    if (y > 0.33f + std::abs(x - 0.68f) * 0.62f) return FarMountain;
    if (std::hypot(x - 1.17f, y - 0.27f) < 0.19f) return Sun;
    return Transparent;
}

}  // namespace

Picture HardEdgedPicture(u32 width, u32 height) {
    Picture picture{width, height, std::vector<u32>(width * height)};
    const auto inHeights = [&](u32 pixel) {
        return (static_cast<f32>(pixel) + 0.5f) / static_cast<f32>(height);
    };
    for (u32 y = 0; y < height; ++y) {
        for (u32 x = 0; x < width; ++x) picture.At(x, y) = ColorAt(inHeights(x), inHeights(y));
    }
    return picture;
}

}  // namespace frame
