#pragma once

#include "base/handle.h"

namespace ddi {

// A pipeline library, or null, and the pipeline in it that an object is made for.
struct LibraryReference {
    const BRIVO::HandleRecord* library;
    u32 index;
};
static_assert(sizeof(LibraryReference) == 16);

}  // namespace ddi
