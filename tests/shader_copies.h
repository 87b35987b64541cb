#pragma once

#include "tests/random_transfers.h"

namespace sim {

// How a shader sees the planes of a texture, or Unknown where it needs a sampler.
ddi::Format SeenAs(ddi::Format format, u32 plane);

// Adds dispatches that read textures through shader-resource views, and that write them through
// unordered-access views. The list's heap, root signature and pipeline state are theirs afterwards.
void AddShaderCopies(RandomTransfers& transfers);

}  // namespace sim
