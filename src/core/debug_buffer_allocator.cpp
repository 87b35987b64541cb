#include "core/debug_buffer_allocator.h"

#include "base/bytes.h"

namespace BRIVO {

bool KRTDebugBufferAllocator::Allocate(u64* handle, u64* gpuAddress, u64* cpuAddress, u64 size) {
    *handle = *gpuAddress = *cpuAddress = 0;
    if (size == 0) return true;
    const InternalBuffer& buffer = buffers_.Allocate(size);
    *handle = reinterpret_cast<u64>(&buffer);
    *gpuAddress = base::CanonicalAddress(buffer.gpuAddress);
    *cpuAddress = reinterpret_cast<u64>(buffer.cpuAddress);
    return true;
}

void KRTDebugBufferAllocator::Free(u64 handle) {
    buffers_.Free(reinterpret_cast<const void*>(handle));
}

}  // namespace BRIVO
