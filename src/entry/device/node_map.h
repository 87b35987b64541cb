#pragma once

#include "core/device.h"

namespace BRIVO {

// Which GPU stands behind each node: the adapter's own behind the first, none behind the others.
void QueryNodeMap(Device& device, u32 count, u32* map);

}  // namespace BRIVO
