#pragma once

#include <vector>

#include "base/types.h"

namespace sim {

// The names (hashes) by which profile modules know the settings. Element n names bit n of the adapter block,
// counted from BlockWord::FirstSettings. The names never change, because installed modules use them.
const std::vector<u64>& ProfileSettingNames();

}  // namespace sim
