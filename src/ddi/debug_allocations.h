#pragma once

#include "ddi/object_types.h"

// What the runtime's debugging tools are told of the memory of an object.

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
    u64 offset;  // of a placed resource in it
    u64 size;
};
static_assert(sizeof(DebugAllocation) == 24);

}  // namespace ddi
