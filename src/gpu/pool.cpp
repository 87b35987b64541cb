#include "gpu/pool.h"

#include <algorithm>

namespace BRIVO {

const InternalBuffer* GpuPool::AllocateBlock(u64 size) {
    size = RoundedSize(kind_, size);
    if (size == 0) return nullptr;
    if (const InternalBuffer* block = TakeCachedBlock(size)) return block;

    InternalBufferOwner block = AllocateInternalBuffer(memory_, kind_, usage_, size, priority_);
    std::lock_guard lock(mutex_);
    if (blocks_.size() == returned_.capacity()) returned_.reserve(2 * blocks_.size() + 1);
    pagingFenceValue_ = std::max(pagingFenceValue_.load(), block->pagingFenceValue);
    return blocks_.emplace_back(std::move(block)).get();
}

const InternalBuffer* GpuPool::TakeCachedBlock(u64 size) {
    std::lock_guard lock(mutex_);
    // An empty list is only erased by a later search: usually its blocks come back before that.
    for (auto entry = cached_.lower_bound(size); entry != cached_.end(); entry = cached_.erase(entry)) {
        std::vector<const InternalBuffer*>& blocks = entry->second;
        if (blocks.empty()) continue;
        const InternalBuffer* block = blocks.back();
        blocks.pop_back();
        return block;
    }
    return nullptr;
}

void GpuPool::Return(const InternalBuffer* block) noexcept {
    std::lock_guard lock(mutex_);
    assert(returned_.size() < blocks_.size() && "a block is returned once");
    returned_.push_back(block);
    hasReturned_.store(true, std::memory_order_relaxed);
}

void GpuPool::FreeBlock(const InternalBuffer* block) noexcept {
    InternalBufferOwner freed(nullptr, {});
    std::lock_guard lock(mutex_);
    const auto owner = std::ranges::find(blocks_, block, &InternalBufferOwner::get);
    assert(owner != blocks_.end() && "the block is of this pool");
    freed = std::move(*owner);
    blocks_.erase(owner);
}

void GpuPool::RecycleBlocks() {
    if (!hasReturned_.load(std::memory_order_relaxed)) return;
    std::lock_guard lock(mutex_);
    while (!returned_.empty()) {
        cached_[returned_.back()->size].push_back(returned_.back());
        returned_.pop_back();
    }
    hasReturned_.store(false, std::memory_order_relaxed);  // not earlier: the loop may run out of memory
}

}  // namespace BRIVO
