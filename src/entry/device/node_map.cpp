#include "entry/device/node_map.h"

#include <algorithm>

namespace BRIVO {

void QueryNodeMap(Device&, u32 count, u32* map) {
    constexpr u32 NoGpu = ~0u;
    Require(map);
    std::fill_n(map, count, NoGpu);
    if (count != 0) map[0] = 0;
}

}  // namespace BRIVO
