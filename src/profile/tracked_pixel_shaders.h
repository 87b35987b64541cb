#pragma once

#include <atomic>
#include <span>

#include "base/types.h"

namespace BRIVO {

// Identifies a shader by its code. No two keys of an application have the same `tokenCount`.
struct PixelShaderKey {
    u64 tokenCount;
    u64 tokenHash;
};

// The pixel shaders of an application that the stencil-cache optimization looks for. Shaders are created and
// draws recorded on many threads at once; nothing here takes a lock.
class TrackedPixelShaders {
  public:
    void Track(std::span<const PixelShaderKey> keys) { keys_ = keys; }

    // Whether `code`, the whole of a new pixel shader, is one of the tracked shaders. The shader object
    // stores the result.
    bool Match(const u32* code);
    // Whether a pixel shader counts as tracked. Until one has matched, all of them do.
    bool Counts(bool isMatch) const { return isMatch || !anyMatched_.load(std::memory_order_relaxed); }

  private:
    std::span<const PixelShaderKey> keys_;
    std::atomic<bool> anyMatched_ = false;
};

}  // namespace BRIVO
