#include "core/tool_buffers.h"

#include <algorithm>

namespace BRIVO {

const InternalBuffer& ToolBuffers::Allocate(u64 size) {
    if (size == 0) throw Exception(E_INVALIDARG);
    GpuPool::Owned buffer = pool_.TakeOwned(size);
    const std::lock_guard lock(mutex_);
    return *buffers_.emplace_back(std::move(buffer));
}

bool ToolBuffers::Free(const void* buffer) noexcept {
    const std::lock_guard lock(mutex_);
    return std::erase_if(buffers_, [buffer](const GpuPool::Owned& held) { return held.get() == buffer; }) !=
           0;
}

}  // namespace BRIVO
