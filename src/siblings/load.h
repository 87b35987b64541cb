#pragma once

#include <string_view>

#include "ddi/front_end_block.h"
#include "platform/module.h"

// How the driver finds its sibling modules: by bare name, or in the folder of its own file if the front end
// asks for that.

namespace siblings {

bool AreInDriverFolder(const ddi::FrontEndAdapterBlock& block);

// Empty when there is no such module.
platform::Module LoadDriverStoreLibrary(const ddi::FrontEndAdapterBlock& block, std::string_view name);

// Time of the last change of the file that the module is loaded from; 0 when it is not there.
i64 GetModuleFileStamp(const ddi::FrontEndAdapterBlock& block, std::string_view name);

}  // namespace siblings
