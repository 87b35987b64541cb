#pragma once

#include <cstddef>

#include "base/handle.h"

namespace ddi {

// The kind of object behind a handle, for calls that take objects of several kinds.
struct HandleType {
    enum : u32 {
        CommandQueue = 19,
        CommandAllocator = 20,
        PipelineState = 21,
        CommandList = 22,
        Fence = 23,
        DescriptorHeap = 24,
        Heap = 25,
        QueryHeap = 27,  // the handle may also be a resource's, see `QueryHeapOrNull`
        CommandSignature = 28,
        Resource = 34,
        CommandPool = 40,  // the runtime's name for a command allocator from interface 40 on
    };
};

struct TypedHandle {
    BRIVO::HandleRecord* handle;
    u32 type;
};
static_assert(sizeof(TypedHandle) == 16);

}  // namespace ddi
