#pragma once

#include "siblings/skm.h"

namespace layout {

// A format as the module lays it out. Unknown formats have 0 bits.
struct Format {
    u32 surfaceFormat = 0;  // the GPU's code
    u32 bits = 0;           // of one element: a texel or a block
    u32 blockWidth = 1;
    u32 blockHeight = 1;
    bool planar = false;
};

const Format& FormatOf(u32 code);
// The same formats, in the table that records point to.
const siblings::SkmFormatTable& RecordFormats();

}  // namespace layout
