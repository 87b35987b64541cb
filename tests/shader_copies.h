#pragma once

#include "tests/random_transfers.h"

namespace sim {

// The format in which a shader reads a plane of a texture. Unknown if it needs a sampler for that.
ddi::Format SeenAs(ddi::Format format, u32 plane);

// Adds dispatches that read textures through shader-resource views, and that write them through
// unordered-access views. They replace the list's heap, root signature and pipeline state.
void AddShaderCopies(RandomTransfers& transfers);

}  // namespace sim
