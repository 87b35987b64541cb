#include "core/scratch_memory.h"

namespace BRIVO {

u64 ScratchMemory::Find(ddi::ShaderKind stage, u32 code, u64 size) {
    const std::lock_guard lock(mutex_);  // held over the allocation: others with this need wait for it
    const auto found = buffers_.find({stage, code});
    if (found != buffers_.end() && found->second->size >= size) return found->second->gpuAddress;

    GpuPool::Owned larger = pool_.TakeOwned(size);
    const u64 address = larger->gpuAddress;
    if (found == buffers_.end()) {
        buffers_.emplace(std::pair{stage, code}, std::move(larger));
    } else {
        outgrown_.push_back(std::exchange(found->second, std::move(larger)));
    }
    return address;
}

}  // namespace BRIVO
