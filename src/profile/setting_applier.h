#pragma once

#include <span>

#include "ddi/front_end_block.h"
#include "siblings/profile_module.h"

namespace BRIVO {

// Lists of settings from a profile module. Each entry names a setting, which is one bit, and has the new
// value in bit 0. If several entries name the same setting, the first one counts. Unknown names are ignored.
using ProfileSettings = std::span<const siblings::ProfileParamEntry>;

// By the numbers of `ProfileList`: list 3 changes the words 0 to 76 of the block's `settings`, list 4 the
// words 77 to 79, and list 5 the flags that the profile passes to the compiler module.
void ApplyProfileSettingsKind3(ProfileSettings list, ddi::FrontEndAdapterBlock& block);
void ApplyProfileSettingsKind4(ProfileSettings list, ddi::FrontEndAdapterBlock& block);
void ApplyProfileSettingsKind5(ProfileSettings list, u32& profileFlags);

}  // namespace BRIVO
