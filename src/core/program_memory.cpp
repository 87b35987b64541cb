#include "core/program_memory.h"

#include <algorithm>
#include <cstring>

namespace BRIVO {

// The GPU is done with programs whose pipeline states are gone.
ProgramMemory::Block::~Block() {
    pool.Return(memory);
    static_cast<void>(Guard([this] { pool.RecycleBlocks(); }));  // else the next one does it
}

ProgramMemory::Place ProgramMemory::Put(std::span<const u8> bytes) {
    constexpr u64 Alignment = 64;
    constexpr u64 Prefetched = 512;  // the GPU reads on behind the end
    constexpr u64 LeastBlock = 0x10000;
    const u64 size = base::AlignUp(bytes.size(), Alignment);
    const auto fitsInto = [size](const Block& block) {
        return block.used + size + Prefetched <= block.memory->size;
    };

    std::unique_lock lock(mutex_);
    std::shared_ptr<Block> block = newest_.lock();
    if (block == nullptr || !fitsInto(*block)) {
        lock.unlock();
        block = std::make_shared<Block>(pool_, std::max(size + Prefetched, LeastBlock));
        lock.lock();
        newest_ = block;
    }
    const u64 offset = std::exchange(block->used, block->used + size);
    lock.unlock();

    const InternalBuffer& memory = *block->memory;
    std::memcpy(memory.cpuAddress + offset, bytes.data(), bytes.size());
    return {memory.gpuAddress + offset, size, {std::move(block), &memory}};
}

}  // namespace BRIVO
