#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds draws that read textures in pixel shaders, use textures as render targets or depth buffers, and read
// buffers in all states that draws can use. They replace all state of the list that a draw needs. Draws
// change no byte, but the simulated GPU reports caches that were not flushed for them.
void AddSurfaceDraws(RandomTransfers& transfers);

}  // namespace sim
