#pragma once

#include <mutex>
#include <vector>

#include "gpu/pool.h"

namespace BRIVO {

// Blocks of a pool that a tool holds, from any thread. It can only give back what it holds.
class ToolBuffers {
  public:
    explicit ToolBuffers(GpuPool& pool) : pool_(pool) {}

    const InternalBuffer& Allocate(u64 size);
    // False for anything else, and for what was freed before.
    bool Free(const void* buffer) noexcept;

  private:
    GpuPool& pool_;
    std::mutex mutex_;  // guards buffers_
    std::vector<GpuPool::Owned> buffers_;
};

}  // namespace BRIVO
