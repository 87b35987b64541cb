#pragma once

#include "ddi/object_types.h"

// How the runtime asks the driver to make objects resident in GPU memory.

namespace ddi {

struct MakeObjectsResident {
    u32 adapterCount;
    const u64* pagingQueues;  // one for each adapter
    u32 count;
    const TypedHandle* objects;
    u32 flags;
    u64* pagingFenceValue;  // out: they are resident when the fence has this value
    u32 waitMask;           // out: a bit for each adapter whose fence has to be waited for
};
static_assert(sizeof(MakeObjectsResident) == 56);

struct EvictObjects {
    u32 count;
    const TypedHandle* objects;
    u32 flags;
};

// Objects whose contents may be lost until they are reclaimed.
struct OfferObjects {
    u32 count;
    const TypedHandle* objects;
    u32 priority;
    u32 reserved;
};

struct ReclaimObjects {
    u32 adapterCount;
    const u64* pagingQueues;
    u32 count;
    const TypedHandle* objects;
    u32* results;           // one for each object, or null
    u64* pagingFenceValue;  // out
    u32 waitMask;           // out
};
static_assert(sizeof(ReclaimObjects) == 56);

}  // namespace ddi
