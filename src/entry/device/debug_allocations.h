#pragma once

#include "core/device.h"
#include "ddi/debug_allocations.h"

namespace BRIVO {

// Reports an object's memory to debugging tools. Without arrays, the entries are only counted. With arrays,
// the counts are their capacities, and afterwards the numbers of entries written.
void GetDebugAllocationInfo(Device& device, ddi::TypedHandle object, u32* rangeCount,
                            ddi::DebugAddressRange* ranges, u32* allocationCount,
                            ddi::DebugAllocation* allocations);

}  // namespace BRIVO
