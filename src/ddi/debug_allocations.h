#pragma once

#include "ddi/object_types.h"

// How the driver reports the memory of an object to the runtime's debugging tools.

namespace ddi {

struct DebugAddressRange {
    u32 kind;
    u64 start;
    u64 end;
};
static_assert(sizeof(DebugAddressRange) == 24);

struct DebugAllocation {
    u32 kind;
    u32 allocation;
    u64 offset;  // of a placed resource in the allocation
    u64 size;
};
static_assert(sizeof(DebugAllocation) == 24);

}  // namespace ddi
