#pragma once

#include <vector>

#include "base/types.h"

namespace sim {

// The names (hashes) by which profile modules know the settings, in the order of the settings' numbers.
// Installed modules use them, so they never change.
const std::vector<u64>& ProfileSettingNames();

}  // namespace sim
