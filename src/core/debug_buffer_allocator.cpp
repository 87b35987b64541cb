#include "core/debug_buffer_allocator.h"

#include "base/bytes.h"

namespace BRIVO {

namespace {

u64 HandleOf(const GpuPool::Owned& buffer) {
    return reinterpret_cast<u64>(buffer.get());
}

}  // namespace

bool KRTDebugBufferAllocator::Allocate(u64* handle, u64* gpuAddress, u64* cpuAddress, u64 size) {
    *handle = *gpuAddress = *cpuAddress = 0;
    if (size == 0) return true;
    const GpuPool::Owned& buffer = buffers_.emplace_back(pool_.TakeOwned(size));
    *handle = HandleOf(buffer);
    *gpuAddress = base::CanonicalAddress(buffer->gpuAddress);
    *cpuAddress = reinterpret_cast<u64>(buffer->cpuAddress);
    return true;
}

void KRTDebugBufferAllocator::Free(u64 handle) {
    std::erase_if(buffers_, [handle](const GpuPool::Owned& buffer) { return HandleOf(buffer) == handle; });
}

}  // namespace BRIVO
