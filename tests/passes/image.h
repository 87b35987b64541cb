#pragma once

#include <gtest/gtest.h>

#include <array>
#include <functional>
#include <vector>

#include "ddi/format.h"

// Images in the memory of the test, with conversions that use no code of the driver or the simulator.

namespace passes_test {

using Color = std::array<double, 4>;  // as a shader reads it: linear

// An image with 8-bit, 8-bit sRGB, 10-bit or half-float pixels.
struct Image {
    Image(ddi::Format format, u32 width, u32 height, const std::function<Color(u32 x, u32 y)>& paint);

    bool Contains(i32 x, i32 y) const;
    Color At(i32 x, i32 y) const;  // zero outside
    void Set(i32 x, i32 y, const Color& color);
    // The same bits in another format.
    Image As(ddi::Format other) const;

    ddi::Format format;
    u32 width;
    u32 height;
    std::vector<u64> texels;
};

// Kernels write sRGB images through views of this format.
ddi::Format WithoutSrgb(ddi::Format format);

// The bits of a half-precision number, and back.
u32 ToHalf(double value);
double FromHalf(u32 bits);

// How many pixels differ: in a color channel by more than one step of the format, or in alpha at all.
u32 CountDifferences(const Image& a, const Image& b);
// Whether no pixel differs in the sense of CountDifferences. Color channels may in addition be off by `share`
// of their value.
testing::AssertionResult IsNear(const Image& image, const Image& expected, double share = 0);

// --- Pictures ---

// A color for every point of the plane. Pixel (x, y) is the square from there to (x + 1, y + 1).
using Picture = std::function<Color(double x, double y)>;

// Draws a picture. Each pixel is the mean of `samples` x `samples` points.
Image Draw(const Picture& picture, ddi::Format format, u32 width, u32 height, u32 samples = 1);

// Alternating light and dark bands, which rise by `slope` for each pixel to the right. Steep ones instead
// move to the left by `slope` for each pixel downwards.
Picture Bands(double slope, double thickness, bool isSteep = false);
// Thin lines, rings, discs and single pixels in several colors.
Picture Shapes();
// Random colors in a `share` of the pixels, of up to `brightness`.
Picture Noise(double share, double brightness = 1);

}  // namespace passes_test
