#pragma once

#include <cstddef>

#include "base/handle.h"
#include "base/hash.h"

// What the runtime passes to create shaders.

namespace ddi {

enum class ShaderKind : u32 {
    Pixel,
    Vertex,
    Geometry,
    Hull,
    Domain,
    Compute,
    Mesh = 13,
    Amplification = 14,
};

struct OlderCreateShaderArguments {  // interface 10
    const BRIVO::HandleRecord* rootSignature;
    const u32* code;  // the second word is its length in words
    u64 value;        // the compiler's, as is the next one
    u32 word;
    const BRIVO::HandleRecord* library;
    u64 libraryKey;
};
static_assert(sizeof(OlderCreateShaderArguments) == 48);

struct CreateShaderArguments : OlderCreateShaderArguments {
    ShaderHash128 hash;
};
static_assert(sizeof(CreateShaderArguments) == 64);

}  // namespace ddi
