#include "gpu/pool.h"

#include <algorithm>

namespace BRIVO {

const InternalBuffer* GpuPool::Take(u64 size) {
    size = RoundedSize(kind_, size);
    if (size == 0) return nullptr;
    if (const InternalBuffer* block = TakeCached(size)) return block;

    InternalBufferOwner block = AllocateInternalBuffer(memory_, kind_, usage_, priority_, size);
    std::lock_guard lock(mutex_);
    returned_.reserve(blocks_.size() + 1);
    return blocks_.emplace_back(std::move(block)).get();
}

const InternalBuffer* GpuPool::TakeCached(u64 size) {
    std::lock_guard lock(mutex_);
    const auto entry = cached_.lower_bound(size);
    if (entry == cached_.end()) return nullptr;
    const InternalBuffer* block = entry->second;
    cached_.erase(entry);
    return block;
}

void GpuPool::Return(const InternalBuffer* block) noexcept {
    std::lock_guard lock(mutex_);
    returned_.push_back(block);
}

void GpuPool::Free(const InternalBuffer* block) noexcept {
    InternalBufferOwner freed(nullptr, {});
    std::lock_guard lock(mutex_);
    const auto owner = std::ranges::find(blocks_, block, &InternalBufferOwner::get);
    freed = std::move(*owner);
    blocks_.erase(owner);
}

void GpuPool::Recycle() {
    std::lock_guard lock(mutex_);
    while (!returned_.empty()) {
        cached_.emplace(returned_.back()->size, returned_.back());
        returned_.pop_back();
    }
}

}  // namespace BRIVO
