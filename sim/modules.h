#pragma once

namespace sim {

// Puts the sibling modules where the driver finds them by name.
void InstallModules();

}  // namespace sim
