#pragma once

#include <algorithm>
#include <map>
#include <shared_mutex>
#include <span>
#include <vector>

#include "gpu/arena.h"

namespace BRIVO {

// What samplers point to lies at the start of the dynamic state: border colors, and the samplers of root
// signatures beside them. Equal records share a place for the life of the device. Any thread may ask.
class BorderColorPool {
  public:
    using Record =
        std::span<const u32>;  // a color's four floats, bit for bit, or all samplers of a signature

    explicit BorderColorPool(const RuntimeMemory& memory);

    // From the dynamic-state base, a multiple of 64.
    u32 GetBorderColorAddress(Record record);

    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    struct Less {
        using is_transparent = void;
        bool operator()(Record a, Record b) const { return std::ranges::lexicographical_compare(a, b); }
    };

    u32 Write(Record record);

    GpuPool pool_;
    ChunkArena arena_{BorderColorArena};
    std::shared_mutex mutex_;
    std::map<std::vector<u32>, u32, Less> addresses_;
};

}  // namespace BRIVO
