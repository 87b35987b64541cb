#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds textures that share memory, some of them reserved, and three operations: one makes another of these
// textures the active one, one discards and clears slices of any target or depth buffer, and one copies tiles
// of reserved textures. The first two may not be recorded while a predicate skips work.
void AddAliasedTextures(RandomTransfers& transfers);

}  // namespace sim
