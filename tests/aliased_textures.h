#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds textures that share memory, and two operations: one makes another of these textures the active one,
// the other discards and clears slices of any target or depth buffer. Neither may be recorded while a
// predicate skips work.
void AddAliasedTextures(RandomTransfers& transfers);

}  // namespace sim
