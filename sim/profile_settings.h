#pragma once

#include <vector>

#include "base/types.h"

namespace sim {

// The names (hashes) by which profile modules know the settings, one for each bit. Installed modules speak of
// them, so they never change.
const std::vector<u64>& ProfileSettingNames();

}  // namespace sim
