#pragma once

#include <algorithm>
#include <deque>
#include <vector>

#include "base/types.h"

namespace BRIVO {

// Values under keys that are hashes already. A value never moves and is never removed. Unlike a map of nodes
// it reads no other value when it adds one or grows: most of them are far from the processor's cache.
template <class Value>
class KeyTable {
  public:
    // A new value, if the key has none yet.
    Value& operator[](u64 key) {
        if (values_.size() >= slots_.size() / 2) Grow();
        Slot& slot = SlotOf(key);
        if (slot.value == nullptr) slot = {key, &values_.emplace_back()};
        return *slot.value;
    }

  private:
    struct Slot {
        u64 key;
        Value* value;  // null in a free slot
    };

    // The key's slot, or the free one that it would get.
    Slot& SlotOf(u64 key) {
        for (u64 place = key;; ++place) {
            Slot& slot = slots_[place & (slots_.size() - 1)];
            if (slot.value == nullptr || slot.key == key) return slot;
        }
    }

    void Grow() {
        constexpr std::size_t LeastSlots = 64, Growth = 4;
        std::vector<Slot> others(std::max(LeastSlots, Growth * slots_.size()));
        slots_.swap(others);
        for (const Slot& slot : others) {
            if (slot.value != nullptr) SlotOf(slot.key) = slot;
        }
    }

    std::vector<Slot> slots_;  // a power of two, and at least half of them free
    std::deque<Value> values_;
};

}  // namespace BRIVO
