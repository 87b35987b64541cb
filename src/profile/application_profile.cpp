#include "profile/application_profile.h"

#include <algorithm>

namespace BRIVO {

namespace {

constexpr u32 AllDepthFormats[] = {55, 45, 40, 20};

}  // namespace

ApplicationProfile::ApplicationProfile(ddi::FrontEndAdapterBlock&) : DepthFormats(AllDepthFormats) {}

bool ApplicationProfile::MatchPixelShader(const u32* code) {
    const u32 tokenCount = code[1];
    const auto key = std::find_if(pixelShaders_.begin(), pixelShaders_.end(),
                                  [&](const PixelShaderKey& k) { return k.tokenCount == tokenCount; });
    if (key == pixelShaders_.end() || key->tokenHash != HashWords(code, tokenCount)) return false;
    anyPixelShaderMatched_.store(true, std::memory_order_relaxed);
    return true;
}

}  // namespace BRIVO
