#pragma once

#include "base/types.h"

namespace ddi {

// In pixels. `right` and `bottom` are exclusive.
struct Rect {
    i32 left;
    i32 top;
    i32 right;
    i32 bottom;
};
static_assert(sizeof(Rect) == 16);

}  // namespace ddi
