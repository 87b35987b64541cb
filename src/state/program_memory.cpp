#include "state/program_memory.h"

#include <algorithm>
#include <cstring>

namespace BRIVO {

ProgramMemory::Place ProgramMemory::Put(std::span<const u8> bytes, u64 size) {
    constexpr u64 Alignment = 64;
    constexpr u64 LeastBlock = 0x10000;
    size = base::AlignUp(size, Alignment);

    std::shared_ptr<Block> older;  // freed outside the lock when nobody uses it
    std::unique_lock lock(mutex_);
    while (newest_ == nullptr || !newest_->Fits(size)) {
        lock.unlock();
        older = std::make_shared<Block>(pool_.TakeOwned(std::max(size, LeastBlock)));
        lock.lock();
        std::swap(newest_, older);
    }
    std::shared_ptr<Block> block = newest_;
    const u64 offset = std::exchange(block->used, block->used + size);
    lock.unlock();

    const InternalBuffer& memory = *block->memory;
    std::memcpy(memory.cpuAddress + offset, bytes.data(), bytes.size());
    return {memory.gpuAddress + offset, std::move(block)};
}

}  // namespace BRIVO
