#pragma once

#include <span>

#include "base/types.h"

namespace BRIVO {

struct ApplicationRecord;

// The application that runs in this process.
struct ProcessIdentity {
    // Tests the program's name, the paths of its modules, its version resource and its command line, in this
    // order, until one finds a known application.
    explicit ProcessIdentity(std::span<const ApplicationRecord> known);

    u32 ApplicationId;    // 0 for unknown applications
    bool D3D9On12Loaded;  // the application uses Direct3D 9, which D3D9On12 translates
};

}  // namespace BRIVO
