#pragma once

#include <cstddef>

#include "base/handle.h"

namespace ddi {

// What a handle stands for, where the runtime names objects of several kinds.
struct HandleType {
    enum : u32 {
        CommandQueue = 19,
        CommandAllocator = 20,
        PipelineState = 21,
        WithoutMemory22 = 22,
        WithoutMemory23 = 23,
        DescriptorHeap = 24,
        Heap = 25,
        Resource = 27,
        CommandSignature = 28,
        PlacedResource = 34,
        CommandAllocator2 = 40,
    };
};

struct TypedHandle {
    BRIVO::HandleRecord* handle;
    u32 type;
};
static_assert(sizeof(TypedHandle) == 16);

}  // namespace ddi
