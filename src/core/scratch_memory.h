#pragma once

#include <mutex>
#include <vector>

#include "ddi/shaders.h"
#include "gpu/pool.h"

namespace BRIVO {

// Scratch buffers, shared by programs with the same need: each has room for all threads that can run at once.
class TrackedBufferTable {
  public:
    // Returns the address of a buffer of at least `size` bytes. `code` is the hardware's code for the size
    // that one thread needs.
    u64 Find(GpuPool& pool, u32 code, u64 size);

  private:
    struct Buffer {
        u32 code;
        GpuPool::Owned memory;
    };
    std::mutex mutex_;             // guards buffers_
    std::vector<Buffer> buffers_;  // outgrown ones too: older programs still use them
};

// Where programs of a device spill what their registers cannot hold.
class ScratchMemory {
  public:
    explicit ScratchMemory(const RuntimeMemory& memory) : pool_(memory, MemoryKind::Instructions) {}

    // Uses the buffers that all programs of a stage share.
    u64 Find(ddi::ShaderKind stage, u32 code, u64 size) {
        return Find(stages_[static_cast<u32>(stage)], code, size);
    }
    // Uses the buffers of one shader.
    u64 Find(TrackedBufferTable& table, u32 code, u64 size) { return table.Find(pool_, code, size); }
    // Returns a buffer that is not shared.
    GpuPool::Owned Take(u64 size) { return pool_.TakeOwned(size); }

    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    GpuPool pool_;
    TrackedBufferTable stages_[static_cast<u32>(ddi::ShaderKind::Compute) + 1];
};

}  // namespace BRIVO
