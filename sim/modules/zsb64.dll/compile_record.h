#pragma once

#include "siblings/compile_inputs.h"

namespace sim {

// A hash of everything that a graphics program is compiled from, except the code of its shaders. Equal
// records have equal hashes, even if they point to different addresses.
u64 HashOf(const siblings::GraphicsCompileInputs& record);

}  // namespace sim
