#pragma once

#include "core/device.h"
#include "ddi/debug_allocations.h"

namespace BRIVO {

// Tells debugging tools which memory an object owns. Without arrays the entries are only counted; else the
// counts are the room in the arrays, and afterwards what was written.
void GetDebugAllocationInfo(Device& device, ddi::TypedHandle object, u32* rangeCount,
                            ddi::DebugAddressRange* ranges, u32* allocationCount,
                            ddi::DebugAllocation* allocations);

}  // namespace BRIVO
