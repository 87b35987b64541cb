#pragma once

#include "tests/random_transfers.h"

namespace sim {

// The format in which a shader views a plane of a texture. Unknown for block-compressed formats, which the
// simulated GPU cannot decode.
ddi::Format ViewFormatOf(ddi::Format format, u32 plane);

// Adds dispatches that read textures through shader-resource views, and that write them through
// unordered-access views. They replace the list's heap, root signature and pipeline state.
void AddShaderCopies(RandomTransfers& transfers);

}  // namespace sim
