#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds textures that share memory, the operation that makes another of them the active one, and discards of
// single slices. No predicate may skip these two operations.
void AddAliasedTextures(RandomTransfers& transfers);

}  // namespace sim
