#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds textures that lie in the same memory, the operation that puts one in the place of another, and
// discards of single slices. No predicate may skip these two.
void AddAliasedTextures(RandomTransfers& transfers);

}  // namespace sim
