#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <shared_mutex>
#include <span>
#include <vector>

#include "gpu/arena.h"

namespace BRIVO {

// Border colors, and the static samplers of root signatures, at the start of the dynamic state. Equal records
// share a place for the life of the device. Any thread may call this.
class BorderColorPool {
  public:
    using Color = std::array<f32, 4>;

    explicit BorderColorPool(const RuntimeMemory& memory);

    // Returns an offset from the dynamic-state base, a multiple of 64. When the part for colors is full, it
    // is that of the nearest existing color.
    u32 GetBorderColorAddress(const Color& color);
    // Returns such an offset for all static samplers of a root signature. Throws E_OUTOFMEMORY when their
    // part is full.
    u32 GetStaticSamplersAddress(std::span<const u32> samplers);

    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    using Record = std::span<const u32>;  // a color bit for bit, or the samplers
    struct Less {
        using is_transparent = void;
        bool operator()(Record a, Record b) const { return std::ranges::lexicographical_compare(a, b); }
    };
    struct PlacedColor {
        Color color;
        f32 sum;
        u32 place;
    };

    bool HasRoomForColors() const;
    u32 NearestTo(const Color& color) const;
    void AddColor(const Color& color, u32 place);
    u32 Place(Record record);
    u32 Write(Record record);

    GpuPool pool_;
    ChunkArena arena_{BorderColorArena};
    std::shared_mutex mutex_;  // guards the arena and all that follows
    std::map<std::vector<u32>, u32, Less> places_;
    std::vector<PlacedColor> colors_;  // sorted by `sum` once there is no room for more
    u64 samplerBytes_ = 0;
};

}  // namespace BRIVO
