#pragma once

#include <cstddef>

#include "base/hash.h"
#include "ddi/library_reference.h"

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
    const u32* code;         // the second word is its length in words
    const void* signatures;  // of its inputs and outputs, for the compiler
    u32 creationFlags;
    LibraryReference library;
};
static_assert(sizeof(OlderCreateShaderArguments) == 48);

struct CreateShaderArguments : OlderCreateShaderArguments {
    ShaderHash128 hash;
};
static_assert(sizeof(CreateShaderArguments) == 64);

// Components of one output register that go into a stream-output buffer.
struct StreamOutputEntry {
    static constexpr u32 Gap = 0xFFFFFFFF;  // of `outputRegister`: the components are skipped
    u32 stream;
    u32 slot;
    u32 outputRegister;
    u8 components;
};
static_assert(sizeof(StreamOutputEntry) == 16);

struct StreamOutputDeclaration {
    static constexpr u32 NoRasterizedStream = 0xFFFFFFFF;
    const StreamOutputEntry* entries;
    u32 entryCount;
    const u32* strides;  // of the buffers
    u32 strideCount;
    u32 rasterizedStream;
};

// If the code is null, the output of the previous stage is streamed out.
struct CreateStreamOutputShaderArguments {
    CreateShaderArguments shader;
    StreamOutputDeclaration declaration;
};
static_assert(sizeof(CreateStreamOutputShaderArguments) == 96);

struct OlderCreateStreamOutputShaderArguments {  // interface 10
    OlderCreateShaderArguments shader;
    StreamOutputDeclaration declaration;
};
static_assert(sizeof(OlderCreateStreamOutputShaderArguments) == 80);

struct OldestCreateStreamOutputShaderArguments {  // interface 2
    const u32* code;
    const BRIVO::HandleRecord* rootSignature;
    StreamOutputDeclaration declaration;
};
static_assert(sizeof(OldestCreateStreamOutputShaderArguments) == 48);

}  // namespace ddi
