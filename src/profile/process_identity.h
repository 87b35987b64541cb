#pragma once

#include <span>

#include "profile/known_applications.h"

namespace BRIVO {

// The known application that runs in this process, or 0. The later, dearer tests run only while the earlier
// ones find nothing: the program's name, the paths of its modules, its version resource, its command line.
u32 IdentifyApplication(std::span<const ApplicationRecord> known = KnownApplications());

// Whether the layer that translates the older interface is loaded.
bool IsD3D9On12Loaded();

}  // namespace BRIVO
