#pragma once

#include <span>

#include "ddi/front_end_block.h"
#include "siblings/profile_module.h"

namespace BRIVO {

// Lists of settings from a profile module. Each entry names one bit and carries its new value in bit 0; of
// several entries for one bit the first decides, and unknown names are ignored.
using ProfileSettings = std::span<const siblings::ProfileParamEntry>;

// List 3 changes the block's setting words, list 4 the three words after them, and list 5 the profile's own
// flags.
void ApplyProfileSettingsKind3(ProfileSettings list, ddi::FrontEndAdapterBlock& block);
void ApplyProfileSettingsKind4(ProfileSettings list, ddi::FrontEndAdapterBlock& block);
void ApplyProfileSettingsKind5(ProfileSettings list, u32& profileFlags);

}  // namespace BRIVO
