#pragma once

#include <span>

#include "base/types.h"
#include "ddi/root_signature.h"

// The shaders that resolve many queries at once, one in each thread.

namespace BRIVO {

inline constexpr u32 QueriesOfGroup = 32;

struct QueryResolveParameter {
    enum : u32 { Slots, Results, Count };
};
const ddi::RootSignatureDescription& QueryResolveBindings();

std::span<const u32> OcclusionResolveShader();
std::span<const u32> TimestampResolveShader();

}  // namespace BRIVO
