#pragma once

#include <memory>
#include <vector>

#include "sim/device.h"

namespace bench {

// The least that any driver must do to get programs from the runtime's cache: call the callback, and copy the
// value into memory of its own.
class CachedValues {
  public:
    void Clear(std::size_t room) {
        values_.clear();
        values_.reserve(room);
    }
    void Take(const sim::Runtime& runtime, const sim::Device& device, u64 key) {
        u8 value[1 << 14];
        u64 length = sizeof value;
        if (runtime.shaderCacheCallbacks.Find(device.RuntimeHandle(), 0, 0, &key, sizeof key, value,
                                              &length) != S_OK)
            throw std::logic_error("The cache does not have the program.");
        values_.push_back(std::make_unique_for_overwrite<u8[]>(length));
        std::memcpy(values_.back().get(), value, length);
    }

  private:
    std::vector<std::unique_ptr<u8[]>> values_;
};

}  // namespace bench
