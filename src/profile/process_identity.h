#pragma once

#include <span>

#include "base/types.h"

namespace BRIVO {

struct ApplicationRecord;

// Who runs in this process.
struct ProcessIdentity {
    // The later, dearer tests run only while the earlier ones find nothing: the program's name, the paths of
    // its modules, its version resource, its command line.
    explicit ProcessIdentity(std::span<const ApplicationRecord> known);

    u32 ApplicationId;    // 0 when it is no known application
    bool D3D9On12Loaded;  // the application really speaks the older interface
};

}  // namespace BRIVO
