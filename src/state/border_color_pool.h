#pragma once

#include <array>
#include <map>
#include <shared_mutex>

#include "gpu/arena.h"

namespace BRIVO {

// What samplers point to lies at the start of the dynamic state: border colours, and the samplers of root
// signatures beside them. Equal records share a place for the life of the device. Any thread may ask.
class BorderColorPool {
  public:
    using Record = std::array<u32, 4>;  // a colour's four floats, bit for bit, or a sampler

    explicit BorderColorPool(const RuntimeMemory& memory);

    // From the dynamic-state base, a multiple of 64.
    u32 AddressOf(const Record& record);

  private:
    u32 Write(const Record& record);

    GpuPool pool_;
    ChunkArena arena_{BorderColourArena};
    std::shared_mutex mutex_;
    std::map<Record, u32> addresses_;
};

}  // namespace BRIVO
