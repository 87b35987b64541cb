#pragma once

#include "base/handle.h"

namespace ddi {

// The pipeline that an object is created for, by its index in a pipeline library. `library` is null if the
// object belongs to no library.
struct LibraryReference {
    const BRIVO::HandleRecord* library;
    u32 index;
};
static_assert(sizeof(LibraryReference) == 16);

}  // namespace ddi
