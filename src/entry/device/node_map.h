#pragma once

#include "core/device.h"

namespace BRIVO {

// Returns the GPU of each node: the adapter's own for the first, none for the others.
void QueryNodeMap(Device& device, u32 count, u32* map);

}  // namespace BRIVO
