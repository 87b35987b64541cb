#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds draws: their pixel shaders read textures, they have them as targets or depth buffers, and read buffers
// in all states that draws can use. All state of the list that a draw needs is theirs afterwards. They change
// no byte, but the GPU knows what its caches would hold.
void AddSurfaceDraws(RandomTransfers& transfers);

}  // namespace sim
