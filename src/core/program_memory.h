#pragma once

#include <mutex>
#include <span>

#include "gpu/pool.h"

namespace BRIVO {

// GPU memory for what pipeline states have compiled. That is little for each, and many are made at once: they
// share allocations. One that nobody uses any more is kept for the next.
class ProgramMemory {
  public:
    ProgramMemory(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage = MemoryUsage::Unspecified)
        : pool_(memory, kind, usage) {}

    struct Place {
        u64 gpuAddress = 0;
        u64 size = 0;
        std::shared_ptr<const InternalBuffer> block;  // for as long as the GPU reads there
    };
    Place Put(std::span<const u8> bytes);

    // Places are addressed from its base.
    ddi::AddressWindow Window() const { return pool_.Window(); }

  private:
    struct Block {
        Block(GpuPool& ofPool, u64 size) : pool(ofPool), memory(pool.AllocateBlock(size)) {}
        Block(const Block&) = delete;
        Block& operator=(const Block&) = delete;
        ~Block();

        GpuPool& pool;
        const InternalBuffer* const memory;
        u64 used = 0;  // guarded by the mutex
    };

    GpuPool pool_;
    std::mutex mutex_;
    std::weak_ptr<Block> newest_;
};

}  // namespace BRIVO
