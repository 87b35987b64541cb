#pragma once

#include <array>
#include <atomic>
#include <span>

#include "gpu/pool.h"

namespace BRIVO {

inline constexpr u32 BuiltinKernelCount = 362;

// The code of the built-in kernels in GPU memory. Each is uploaded when it is first used, never changed, and
// freed with the pool.
class KernelBinaryCache {
  public:
    explicit KernelBinaryCache(GpuPool& pool) : pool_(pool) {}

    const InternalBuffer& AcquireCachedInternalBuffer(u32 kernel, std::span<const std::byte> binary) {
        const InternalBuffer* buffer = buffers_[kernel].load(std::memory_order_acquire);
        return buffer != nullptr ? *buffer : Upload(kernel, binary);
    }

  private:
    [[gnu::cold]] const InternalBuffer& Upload(u32 kernel, std::span<const std::byte> binary);

    GpuPool& pool_;
    std::array<std::atomic<const InternalBuffer*>, BuiltinKernelCount> buffers_{};
};

}  // namespace BRIVO
