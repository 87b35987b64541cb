#include "sim/gpu/address_space.h"

#include <algorithm>

#include "base/bytes.h"

#include "sim/gpu/bits.h"

namespace sim {

namespace {

constexpr u64 SmallPage = 64 << 10;
constexpr u64 LargePage = 2 << 20;

// The entry that holds `address`, or the end.
template <class Map>
auto Holding(Map& map, u64 address) {
    auto entry = map.upper_bound(address);
    if (entry == map.begin()) return map.end();
    --entry;
    return address < entry->second.end ? entry : map.end();
}

}  // namespace

std::optional<u64> AddressSpace::Reserve(u64 size, u64 minimum, u64 maximum, u32 owner) {
    minimum &= AddressMask;
    maximum = maximum == 0 ? AddressMask : maximum & AddressMask;
    const u64 alignment = size >= LargePage ? LargePage : SmallPage;
    const auto search = [&](u64 from) -> std::optional<u64> {
        u64 address = base::AlignUp(std::max(from, SmallPage), alignment);
        // A page stays free after each range, so that an access past the end is noticed.
        auto other = ranges_.upper_bound(address);
        if (other != ranges_.begin() && std::prev(other)->second.end + SmallPage > address) --other;
        for (; other != ranges_.end() && other->first < address + size + SmallPage; ++other) {
            address = base::AlignUp(other->second.end + SmallPage, alignment);
        }
        return address + size <= maximum + 1 ? std::optional(address) : std::nullopt;
    };
    // Freed addresses are not reused at once, so that a use after the release is noticed.
    u64& next = next_.try_emplace(minimum, minimum).first->second;
    std::optional<u64> address = search(next);
    if (!address) address = search(minimum);
    if (address) {
        ranges_[*address] = {*address + size, owner};
        next = *address + size;
    }
    return address;
}

void AddressSpace::ReserveAt(u64 address, u64 size, u32 owner) {
    ranges_[address & AddressMask] = {(address & AddressMask) + size, owner};
}

void AddressSpace::SplitPages(u64 address) {
    const auto pages = Holding(pages_, address);
    if (pages == pages_.end() || pages->first == address) return;
    Pages second = pages->second;
    if (second.memory != nullptr) second.memory += address - pages->first;
    pages->second.end = address;
    pages_[address] = second;
}

void AddressSpace::Map(u64 address, u64 size, u8* memory, u32 allocation) {
    address &= AddressMask;
    SplitPages(address);
    SplitPages(address + size);
    pages_.erase(pages_.lower_bound(address), pages_.lower_bound(address + size));
    if (memory != nullptr) pages_[address] = {address + size, memory, allocation};
}

void AddressSpace::Free(u64 address) {
    const auto range = ranges_.find(address & AddressMask);
    if (range == ranges_.end()) return;
    Map(range->first, range->second.end - range->first, nullptr, 0);
    ranges_.erase(range);
}

void AddressSpace::FreeAllocation(u32 allocation) {
    std::erase_if(ranges_, [&](const auto& range) { return range.second.owner == allocation; });
    std::erase_if(pages_, [&](const auto& pages) { return pages.second.allocation == allocation; });
}

std::optional<AddressSpace::Place> AddressSpace::Find(u64 address) const {
    address &= AddressMask;
    if (const auto pages = Holding(pages_, address); pages != pages_.end()) {
        return Place{pages->second.memory + (address - pages->first), pages->second.end - address,
                     pages->second.allocation};
    }
    const auto range = Holding(ranges_, address);
    if (range == ranges_.end()) return std::nullopt;
    const auto next = pages_.upper_bound(address);
    const u64 end = next != pages_.end() ? std::min(next->first, range->second.end) : range->second.end;
    return Place{nullptr, end - address, 0};
}

bool AddressSpace::Contains(u64 address, u64 size) const {
    const auto range = Holding(ranges_, address & AddressMask);
    return range != ranges_.end() && (address & AddressMask) + size <= range->second.end;
}

std::size_t AddressSpace::UnownedRanges() const {
    return static_cast<std::size_t>(std::count_if(ranges_.begin(), ranges_.end(),
                                                  [](const auto& range) { return range.second.owner == 0; }));
}

}  // namespace sim
