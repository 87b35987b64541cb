#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "base/bytes.h"

namespace BRIVO {

// A hash table whose keys are hashes already. Its values never move and are never removed. Unlike a
// node-based map, it adds values and grows without reading the existing values, most of which are not in the
// processor's cache.
template <class Value>
class KeyTable {
  public:
    // Returns the value of `key`. If there is none yet, adds a default-initialized one.
    Value& operator[](u64 key) {
        if (count_ >= slots_.size() / 2) Grow();
        Slot& slot = SlotOf(key);
        if (slot.value == nullptr) slot = {key, NewValue()};
        return *slot.value;
    }

  private:
    static constexpr std::size_t ValuesOfChunk = 8;
    using Chunk = std::array<Value, ValuesOfChunk>;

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

    Value* NewValue() {
        if (count_ % ValuesOfChunk == 0) chunks_.push_back(std::make_unique_for_overwrite<Chunk>());
        return &(*chunks_.back())[count_++ % ValuesOfChunk];
    }

    void Grow() {
        constexpr std::size_t MinSlots = 64, Growth = 4;
        std::vector<Slot> others(std::max(MinSlots, Growth * slots_.size()));
        slots_.swap(others);
        for (const Slot& slot : others) {
            if (slot.value != nullptr) SlotOf(slot.key) = slot;
        }
    }

    std::vector<Slot> slots_;  // their number is a power of two, and at least half of them are free
    std::vector<std::unique_ptr<Chunk>> chunks_;
    std::size_t count_ = 0;
};

}  // namespace BRIVO
