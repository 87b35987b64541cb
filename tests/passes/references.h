#pragma once

#include "tests/passes/image.h"

// What the two passes make of an image, in plain sequential C++.

namespace passes_test {

// `strength` is from 0 to 1.
Image Sharpened(const Image& image, double strength);

struct AntiAliased {
    Image image;
    // A list of the pass, or the records of a quad, overflowed. What gets lost then depends on the order of
    // the threads, and the GPU's image may differ.
    bool hasOverflowed;
    u32 longEdgeBlends;
};
// Treats a 10-bit image as the pass does when it writes the pixels as packed words: their alpha becomes 0.
AntiAliased AntiAlias(const Image& image);

// One step of the colors that anti-aliasing records for an image of this format, as a share of the value.
double PackedStepOf(ddi::Format format);

}  // namespace passes_test
