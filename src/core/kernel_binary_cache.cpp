#include "core/kernel_binary_cache.h"

#include <cstring>

namespace BRIVO {

// If two threads upload the same kernel, the later one frees its buffer: no lock is held while allocating.
const InternalBuffer& KernelBinaryCache::Upload(u32 kernel, std::span<const std::byte> binary) {
    GpuPool::Owned buffer = pool_.TakeOwned(binary.size());
    std::memcpy(buffer->cpuAddress, binary.data(), binary.size());
    const InternalBuffer* earlier = nullptr;
    if (!buffers_[kernel].compare_exchange_strong(earlier, buffer.get(), std::memory_order_acq_rel))
        return *earlier;
    return *buffer.release();
}

}  // namespace BRIVO
