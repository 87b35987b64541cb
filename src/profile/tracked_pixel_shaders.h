#pragma once

#include <atomic>
#include <span>

#include "base/types.h"

namespace BRIVO {

// The pixel shaders of an application that the stencil-cache optimisation looks for. Shaders are created and
// draws recorded on many threads at once; nothing here takes a lock.
class TrackedPixelShaders {
  public:
    // One shader, by its code. No two keys have the same length.
    struct Key {
        u64 tokenCount;
        u64 tokenHash;
    };

    void Track(std::span<const Key> keys) { keys_ = keys; }

    // Whether `code`, the whole of a new pixel shader, is one of them. The shader object keeps the answer.
    bool Match(const u32* code);
    // Until one of them was created, every pixel shader counts as one of them.
    bool Counts(bool isMatch) const { return isMatch || !anyMatched_.load(std::memory_order_relaxed); }

  private:
    std::span<const Key> keys_;
    std::atomic<bool> anyMatched_ = false;
};

}  // namespace BRIVO
