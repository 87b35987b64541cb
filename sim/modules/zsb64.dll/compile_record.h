#pragma once

#include "siblings/compile_inputs.h"

namespace sim {

// A hash of all that a graphics program is compiled from but its shaders' code, wherever it lies: equal
// records at other addresses have the same hash.
u64 HashOf(const siblings::GraphicsCompileInputs& record);

}  // namespace sim
