#pragma once

#include <mutex>
#include <span>

#include "gpu/pool.h"

namespace BRIVO {

// GPU memory for what pipeline states have compiled. They are many and small and made in great numbers at
// once, so they share allocations; one that nobody uses any more is freed.
class ProgramMemory {
  public:
    ProgramMemory(const RuntimeMemory& memory, MemoryKind kind, u32 usage = 0) : pool_(memory, kind, usage) {}

    struct Place {
        u64 gpuAddress = 0;
        std::shared_ptr<const void> memory;  // for as long as the GPU reads there
    };
    // Copies `bytes` to a place with room for `size`.
    Place Put(std::span<const u8> bytes, u64 size);

  private:
    struct Block {
        GpuPool::Owned memory;
        u64 used = 0;  // guarded by the mutex

        bool Fits(u64 size) const { return used + size <= memory->size; }
    };

    GpuPool pool_;
    std::mutex mutex_;
    std::shared_ptr<Block> newest_;
};

}  // namespace BRIVO
