#pragma once

#include <map>
#include <optional>

#include "base/types.h"

namespace sim {

// The GPU's addresses: ranges that are taken, and the memory behind them. Addresses have 48 bits here;
// whatever stands above them is dropped.
class AddressSpace {
  public:
    struct Place {
        u8* memory;      // null: reserved, with nothing behind it
        u64 size;        // bytes from the address on that lie together
        u32 allocation;  // 0: none
    };

    // Takes `size` bytes between two addresses. Nothing when there is no room.
    std::optional<u64> Reserve(u64 size, u64 minimum, u64 maximum, u32 owner = 0);
    // Takes exactly these bytes, whatever lies there.
    void ReserveAt(u64 address, u64 size, u32 owner);
    // Puts memory behind a part of a taken range; null removes it.
    void Map(u64 address, u64 size, u8* memory, u32 allocation);
    void Free(u64 address);
    // Every range that belongs to the allocation, and its pages in others.
    void FreeAllocation(u32 allocation);

    // What lies at an address; nothing when nobody has taken it.
    std::optional<Place> Find(u64 address) const;
    bool Contains(u64 address, u64 size) const;
    std::size_t UnownedRanges() const;

  private:
    struct Range {
        u64 end;
        u32 owner;
    };
    struct Pages {
        u64 end;
        u8* memory;
        u32 allocation;
    };
    void SplitPages(u64 address);

    std::map<u64, Range> ranges_;
    std::map<u64, Pages> pages_;
    std::map<u64, u64> next_;  // where the search goes on, for each minimum
};

}  // namespace sim
