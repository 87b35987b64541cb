#include "core/border_color_pool.h"

#include <bit>
#include <mutex>

namespace BRIVO {

// The colors of zeros and ones come first, at places that never change.
BorderColorPool::BorderColorPool(const RuntimeMemory& memory) : pool_(memory, MemoryKind::BorderColors) {
    arena_.Initialize(pool_);
    for (u32 i = 0; i < 16; ++i) {
        u32 color[4];
        for (u32 channel = 0; channel < 4; ++channel)
            color[channel] = std::bit_cast<u32>(base::Bit(i, channel) ? 1.0f : 0.0f);
        Write(color);
    }
}

u32 BorderColorPool::GetBorderColorAddress(Record record) {
    {
        const std::shared_lock lock(mutex_);
        if (const auto known = addresses_.find(record); known != addresses_.end()) return known->second;
    }
    const std::unique_lock lock(mutex_);
    if (const auto known = addresses_.find(record); known != addresses_.end()) return known->second;
    return addresses_.emplace(std::vector(record.begin(), record.end()), Write(record)).first->second;
}

u32 BorderColorPool::Write(Record record) {
    constexpr u32 Alignment = 64;
    const CommandSpace space = arena_.Reserve(record.size_bytes(), Alignment);
    std::memcpy(space.cpu, record.data(), record.size_bytes());
    return static_cast<u32>(space.gpuAddress);
}

}  // namespace BRIVO
