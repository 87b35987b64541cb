#pragma once

#include "ddi/object_types.h"

// How the runtime asks for objects to be in the memory of the GPU.

namespace ddi {

struct MakeObjectsResident {
    const u64* pagingQueue;
    u32 count;
    const TypedHandle* objects;
    u32 flags;
    u64* pagingFenceValue;  // out: when they will be there
    u32 mustWait;           // out
};

struct EvictObjects {
    u32 count;
    const TypedHandle* objects;
    u32 flags;
};

// Their contents may be lost until they are reclaimed.
struct OfferObjects {
    u32 count;
    const TypedHandle* objects;
    u32 priority;
};

struct ReclaimObjects {
    const u64* pagingQueue;
    u32 count;
    const TypedHandle* objects;
    u32* results;           // one for each object, or null
    u64* pagingFenceValue;  // out
    u32 mustWait;           // out
};

}  // namespace ddi
