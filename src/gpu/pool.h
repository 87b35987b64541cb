#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "gpu/memory.h"

namespace BRIVO {

// Allocations of one kind, kept for reuse. A block that its user returns is handed out again only after the
// next RecycleBlocks, when the pool's owner knows that the GPU is done with it. Blocks are never split. The
// pool's destructor frees all of them, returned or not.
class GpuPool {
  public:
    GpuPool(const RuntimeMemory& memory, MemoryKind kind, MemoryUsage usage = MemoryUsage::Unspecified,
            std::optional<ResidencyPriority> priority = {})
        : memory_(memory), kind_(kind), usage_(usage), priority_(priority) {}
    GpuPool(const GpuPool&) = delete;
    GpuPool& operator=(const GpuPool&) = delete;

    // Returns a kept block of that size, else the smallest larger one, else a new one; null for size 0. The
    // pointer is valid until the block is freed.
    const InternalBuffer* AllocateBlock(u64 size);
    void Return(const InternalBuffer* block) noexcept;
    void FreeBlock(const InternalBuffer* block) noexcept;
    void RecycleBlocks();

    struct Freer {
        GpuPool* pool;
        void operator()(const InternalBuffer* block) const { pool->FreeBlock(block); }
    };
    using Owned = std::unique_ptr<const InternalBuffer, Freer>;
    // A block that is freed with its owner.
    Owned TakeOwned(u64 size) { return {AllocateBlock(size), Freer{this}}; }

    // Visits all blocks, in the order in which they were allocated.
    template <class Visitor>
    void ForEachBlock(Visitor&& visit) const {
        std::lock_guard lock(mutex_);
        for (const auto& block : blocks_) visit(std::as_const(*block));
    }

    // The paging fence has this value once all blocks that the pool has allocated so far are resident.
    ResidencyValue Residency() const { return {pagingFenceValue_.load(std::memory_order_relaxed)}; }

    ddi::AddressWindow Window() const { return WindowOf(memory_, kind_); }
    const RuntimeMemory& Memory() const { return memory_; }

  private:
    const InternalBuffer* TakeCachedBlock(u64 size);

    const RuntimeMemory& memory_;
    const MemoryKind kind_;
    const MemoryUsage usage_;
    const std::optional<ResidencyPriority> priority_;

    mutable std::mutex mutex_;  // guards blocks_, returned_ and cached_
    std::vector<InternalBufferOwner> blocks_;
    std::atomic<u64> pagingFenceValue_ = 0;        // raised with the lock, read without
    std::atomic<bool> hasReturned_ = false;        // spares RecycleBlocks the lock if there is nothing to do
    std::vector<const InternalBuffer*> returned_;  // has room for every block, so that returning cannot fail
    std::map<u64, std::vector<const InternalBuffer*>> cached_;  // by size
};

}  // namespace BRIVO
