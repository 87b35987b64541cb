#pragma once

#include <string_view>

#include "ddi/front_end_block.h"
#include "platform/module.h"

// How the driver finds its sibling modules: by bare name, or in the folder of its own file if the front end
// asks for that.

namespace siblings {

bool AreInDriverFolder(const ddi::FrontEndAdapterBlock& block);

// Returns an empty module if it cannot be loaded.
platform::Module LoadDriverStoreLibrary(const ddi::FrontEndAdapterBlock& block, std::string_view name);

// Returns when the module's file was last changed; 0 if the file is not found.
i64 GetModuleFileStamp(const ddi::FrontEndAdapterBlock& block, std::string_view name);

}  // namespace siblings
