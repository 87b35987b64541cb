#include "profile/tracked_pixel_shaders.h"

#include <algorithm>

#include "base/hash.h"

namespace BRIVO {

bool TrackedPixelShaders::Match(const u32* code) {
    const u32 tokenCount = code[1];
    const auto key = std::ranges::find(keys_, tokenCount, &PixelShaderKey::tokenCount);
    if (key == keys_.end() || key->tokenHash != HashWords(code, tokenCount)) return false;
    anyMatched_.store(true, std::memory_order_relaxed);
    return true;
}

}  // namespace BRIVO
