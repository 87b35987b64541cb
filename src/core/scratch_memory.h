#pragma once

#include <map>
#include <mutex>
#include <vector>

#include "ddi/shaders.h"
#include "gpu/pool.h"

namespace BRIVO {

// Where programs of a device spill what their registers cannot hold. Programs of one stage with the same need
// share a buffer: the GPU never runs more threads of a stage than it has room for.
class ScratchMemory {
  public:
    explicit ScratchMemory(const RuntimeMemory& memory) : pool_(memory, MemoryKind::Instructions) {}

    // The address of a buffer with `size` bytes for all threads. `code` is the hardware's for the need of
    // one.
    u64 Find(ddi::ShaderKind stage, u32 code, u64 size);
    // One that is not shared.
    GpuPool::Owned Take(u64 size) { return pool_.TakeOwned(size); }

  private:
    GpuPool pool_;
    std::mutex mutex_;
    std::map<std::pair<ddi::ShaderKind, u32>, GpuPool::Owned> buffers_;
    std::vector<GpuPool::Owned> outgrown_;  // older programs still use them
};

}  // namespace BRIVO
