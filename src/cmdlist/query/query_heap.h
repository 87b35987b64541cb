#pragma once

#include "base/failure.h"
#include "cmdlist/query/query_layout.h"
#include "gpu/memory.h"

namespace BRIVO {

// The memory that queries write to. Nobody clears it. A heap of an unknown type has none.
class QueryHeap {
  public:
    QueryHeap(const RuntimeMemory& memory, const ddi::QueryHeapDescription& description);

    // The address of the slot `first`, for a list that is going to use `count` slots from there on. Throws
    // E_INVALIDARG unless the heap has them.
    u64 Use(const QueryLayout& layout, u64 first, u32 count, ResidencyValue& residency) const {
        if ((first + count) * layout.slotBytes > bytes_) throw Exception(E_INVALIDARG);
        residency.Include(buffer_);
        return buffer_.gpuAddress + first * layout.slotBytes;
    }

  private:
    u64 bytes_;
    InternalBuffer buffer_;  // what `memory_` says, at hand for each query; empty without memory
    InternalBufferOwner memory_{nullptr, {}};
};

}  // namespace BRIVO
