#pragma once

#include <algorithm>
#include <array>
#include <map>
#include <shared_mutex>
#include <span>
#include <vector>

#include "gpu/arena.h"

namespace BRIVO {

// GPU memory for border colors and for the static samplers of root signatures, at the start of the
// dynamic-state range. Equal requests share an entry for the life of the device. Thread-safe.
class BorderColorPool {
  public:
    using Color = std::array<f32, 4>;

    explicit BorderColorPool(const RuntimeMemory& memory);

    // Returns the color's offset from the dynamic-state base, a multiple of 64. Once the part for colors is
    // full, returns the offset of the most similar color.
    u32 GetBorderColorAddress(const Color& color);
    // Returns the offset of a root signature's static samplers, which are stored one after the other. Throws
    // E_OUTOFMEMORY if the part for samplers is full.
    u32 GetStaticSamplersAddress(std::span<const u32> samplers);

    ResidencyValue Residency() const { return pool_.Residency(); }

  private:
    using Record = std::span<const u32>;  // the bits of a color, or of static samplers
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
