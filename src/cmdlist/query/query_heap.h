#pragma once

#include "base/handle.h"
#include "cmdlist/query/query_layout.h"
#include "gpu/memory.h"

namespace BRIVO {

// The memory that queries write to. It is never cleared. A heap of an unknown type has no memory.
class QueryHeap {
  public:
    // Every query heap begins with this value, and a resource with its GPU address, which is never this. So
    // calls that take handles of either can tell them apart.
    static constexpr u64 Mark = ~u64{0};

    QueryHeap(const RuntimeMemory& memory, const ddi::QueryHeapDescription& description);

    const InternalBuffer& Storage() const { return buffer_; }

    // The address of the slot `first`, for a list that is going to use `count` slots from there on. Throws
    // E_INVALIDARG unless the heap has them.
    u64 Use(const QueryLayout& layout, u64 first, u32 count, ResidencyValue& residency) const {
        if ((first + count) * layout.slotBytes > bytes_) throw Exception(E_INVALIDARG);
        residency.Include(buffer_);
        return buffer_.gpuAddress + first * layout.slotBytes;
    }

  private:
    const u64 mark_ = Mark;
    u64 bytes_;
    InternalBuffer buffer_;  // a copy of `*memory_`, for quick access; empty without memory
    InternalBufferOwner memory_{nullptr, {}};
};

// Null if the handle is that of a resource.
inline const QueryHeap* QueryHeapOrNull(const HandleRecord* handle) {
    const void* object = &ObjectFromHandle<const std::byte>(handle);
    return base::Load<u64>(object) == QueryHeap::Mark ? static_cast<const QueryHeap*>(object) : nullptr;
}

}  // namespace BRIVO
