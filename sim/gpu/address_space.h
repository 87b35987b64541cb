#pragma once

#include <map>
#include <optional>

#include "base/types.h"

namespace sim {

// The GPU's address space: the reserved ranges, and the memory that is mapped there. Addresses have 48 bits;
// higher bits are ignored.
class AddressSpace {
  public:
    struct Place {
        u8* memory;      // null: reserved, but not mapped
        u64 size;        // contiguous bytes from the address on
        u32 allocation;  // 0: none
    };

    // Reserves `size` bytes between two addresses. Returns nothing if there is no room.
    std::optional<u64> Reserve(u64 size, u64 minimum, u64 maximum, u32 owner = 0);
    // Reserves exactly these bytes, without checking that they are free.
    void ReserveAt(u64 address, u64 size, u32 owner);
    // Maps memory to a part of a reserved range; null unmaps it.
    void Map(u64 address, u64 size, u8* memory, u32 allocation);
    void Free(u64 address);
    // Frees the ranges that belong to the allocation, and unmaps its pages in other ranges.
    void FreeAllocation(u32 allocation);

    // Returns what is mapped at an address, or nothing if the address is not reserved.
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
    std::map<u64, u64> next_;  // where Reserve continues its search, by `minimum`
};

}  // namespace sim
