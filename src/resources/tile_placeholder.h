#pragma once

#include <mutex>

#include "gpu/memory.h"

namespace BRIVO {

// The memory that the memory-layout module gets in place of a heap when tiles of a reserved resource are
// mapped without one. Allocated by the first queue that needs it.
class TilePlaceholder {
  public:
    // Returns the memory, which is resident. Throws E_OUTOFMEMORY if it cannot be allocated.
    const InternalBuffer& Get(const RuntimeMemory& memory, const siblings::SkmResourceInfo& resource);
    // Evicts and frees the memory. Returns the result of the eviction.
    HRESULT Release(const RuntimeMemory& memory) noexcept;

  private:
    std::mutex mutex_;  // guards buffer_
    InternalBufferOwner buffer_;
};

}  // namespace BRIVO
