#pragma once

#include "tests/random_transfers.h"

namespace sim {

// Adds textures that lie in the same memory, and the operation that puts one in the place of another. No
// predicate may skip it.
void AddAliasedTextures(RandomTransfers& transfers);

}  // namespace sim
