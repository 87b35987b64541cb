#pragma once

#include "tests/passes/image.h"

// What the two passes make of an image, in plain sequential C++.

namespace passes_test {

// `strength` is from 0 to 1.
Image Sharpened(const Image& image, double strength);

struct AntiAliased {
    Image image;
    // A list of the pass, or the records of a quad, overflowed. What gets lost depends on the order of the
    // threads then, and the GPU's image may be another.
    bool hasOverflowed;
    u32 longEdgeBlends;
};
// A 10-bit image is taken as one that is written as packed words.
AntiAliased AntiAlias(const Image& image);

// One step of the colors that anti-aliasing records for such an image, as a share of the value.
double PackedStepOf(ddi::Format format);

}  // namespace passes_test
