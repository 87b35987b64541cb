#include "core/program_memory.h"

#include <algorithm>
#include <cstring>

namespace BRIVO {

struct ProgramMemory::Block {
    Block(GpuPool& ofPool, u64 size) : pool(ofPool), memory(pool.AllocateBlock(size)) {}
    Block(const Block&) = delete;
    Block& operator=(const Block&) = delete;
    // Lets the pool reuse the memory at once: the GPU no longer uses programs whose owners are destroyed.
    ~Block() {
        pool.Return(memory);
        static_cast<void>(Guard([this] { pool.RecycleBlocks(); }));  // if it fails, the next block retries it
    }

    GpuPool& pool;
    const InternalBuffer* const memory;
    u64 used = 0;  // guarded by ProgramMemory::mutex_
};

void ProgramMemory::Put(std::span<const std::span<const u8>> pieces, Place& place, LastPlace* last) {
    constexpr u64 MinBlock = 0x10000;
    u64 size = 0;
    for (const std::span<const u8> piece : pieces) size += RoomFor(piece);
    if (size == 0) return;

    std::shared_ptr<Block> replaced;  // destroyed only after the lock is released
    std::unique_lock lock(mutex_);
    if (auto shared = last != nullptr ? last->block.lock() : nullptr) {
        place = {last->gpuAddress, size, std::move(shared)};
        return;
    }
    if (newest_.use_count() <= 1 || newest_->used + size > newest_->memory->size) {
        std::shared_ptr<Block> next = std::move(newest_);
        lock.unlock();
        next.reset();  // if the old block is unused, the pool can reuse it
        next = std::make_shared<Block>(pool_, std::max(size, MinBlock));
        lock.lock();
        replaced = std::exchange(newest_, std::move(next));
    }

    Block* const block = newest_.get();
    const InternalBuffer& memory = *block->memory;
    const u64 address = memory.gpuAddress + block->used;
    for (const std::span<const u8> piece : pieces) {
        base::CopyBytes(piece, memory.cpuAddress + block->used);
        block->used += RoomFor(piece);
    }
    place = {address, size, {newest_, &memory}};
    if (last != nullptr) *last = {address, place.block};
}

}  // namespace BRIVO
