#include "core/scratch_memory.h"

#include <ranges>

namespace BRIVO {

u64 TrackedBufferTable::Find(GpuPool& pool, u32 code, u64 size) {
    const std::lock_guard lock(mutex_);  // also held while allocating: threads with the same need wait
    for (const Buffer& buffer : std::views::reverse(buffers_)) {
        if (buffer.code == code && buffer.memory->size >= size) return buffer.memory->gpuAddress;
    }
    buffers_.push_back({code, pool.TakeOwned(size)});
    return buffers_.back().memory->gpuAddress;
}

}  // namespace BRIVO
