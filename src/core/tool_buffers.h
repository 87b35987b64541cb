#pragma once

#include <mutex>
#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

// Blocks of a pool that a tool has allocated. Thread-safe.
class ToolBuffers {
  public:
    explicit ToolBuffers(GpuPool& pool) : pool_(pool) {}

    const InternalBuffer& Allocate(u64 size);
    // Returns false if the buffer is not from Allocate, or already freed.
    bool Free(const void* buffer) noexcept;

  private:
    GpuPool& pool_;
    std::mutex mutex_;  // guards buffers_
    std::vector<GpuPool::Owned> buffers_;
};

}  // namespace BRIVO
