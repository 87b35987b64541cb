#pragma once

#include "base/hash.h"
#include "ddi/pipeline_state.h"
#include "siblings/compiled_programs.h"

// What the shader-compiler module gets besides a shader's code.

namespace siblings {

// A value that a shader finds through its root arguments. The driver passes such values to the module when it
// builds a variant of a pipeline state for them.
struct OptionEntry {
    u32 kind;  // as in ProgramConstantEntry
    u32 rootOffset;
    u32 location;
    u32 storageOffset;
    u32 value;
};

struct [[gnu::packed]] CsCompileOptions {
    ShaderHash128 shader;
    // 0 lets the compiler choose.
    u32 simdWidth;      // 16
    u32 registerCount;  // 20
    u8 gap24[8];
    Array<const OptionEntry> entries;  // 32
    u8 gap44[60];
    u8 deviceOption;  // 104
    u64 deviceOptionWord;
    u8 shaderOption;  // 113
    u8 dispatchAlongX;
    u64 compileContext;  // 115
    u8 walkTilesAlongY;  // 123
    u8 gap124;
    // 0 for the final program, else for a quick one that the final program replaces later.
    u32 compileMode;  // 125
};
static_assert(sizeof(CsCompileOptions) == 129 && offsetof(CsCompileOptions, entries) == 32 &&
              offsetof(CsCompileOptions, deviceOption) == 104 &&
              offsetof(CsCompileOptions, compileContext) == 115 &&
              offsetof(CsCompileOptions, compileMode) == 125);

using ddi::ViewInstancing;

// Bits of `GraphicsCompileInputs::flags`.
struct CompileFlag {
    enum : u32 {
        CullsConservatively = 1u << 1,
        AlphaToCoverage = 1u << 2,
        HasOneSource = 1u << 3,  // blending reads no second color
        // `FirstPlainTarget << i`, for i from 1 on: the blend descriptions 0 and i both write all channels,
        // without blending or a logic operation.
        FirstPlainTarget = 1u << 4,
        TestsStencil = 1u << 12,
        CoversAllSamples = 1u << 15,
        OnlyStencil = 1u << 16,
        Always = 1u << 20,
        StreamsOut = 1u << 21,
        FirstModeBit = 1u << 23,
        Mode = 0xFFu << 23,
    };
};

// Hashes of what one stage's program depends on.
struct [[gnu::packed]] StageHashRecord {
    u64 bytecodeHash;  // 0: no shader
    u64 gap8[2];
    u64 stageStateKey;  // a hash of `bytecodeHash` and all fields below
    u64 signature;
    u64 arrays;
    u64 buffers;
    u64 state;
};
static_assert(sizeof(StageHashRecord) == 64);

struct [[gnu::packed]] StageArrays {
    Array<const OptionEntry> options;
    Array<const u32[3]> array12;
    Array<const u32[2]> array8;
    Array<const u32[4]> array16;
};
static_assert(sizeof(StageArrays) == 48);

template <class T>
struct [[gnu::packed]] PerStage {
    T vertex;
    T hull;
    T domain;
    T geometry;
    T pixel;
};

struct [[gnu::packed]] GraphicsCompileInputs {
    // What the driver always passes in the words at these offsets.
    static constexpr u32 Word2034 = 15, Word2098 = 384;
    ddi::RasterizerDescription rasterizer;
    ddi::BlendDescription blend;                // 64
    ddi::DepthStencilDescription depthStencil;  // 408
    u32 topologyType;                           // 496
    u32 targetCount;                            // 500
    ddi::Format targetFormats[8];
    u8 gap536[804];
    ViewInstancing viewInstancing;  // 1340
    u32 sampleCount;                // 1364
    u32 sampleQuality;
    u32 sampleMask;
    u8 outputChannels[8];  // 1376
    u8 targetBytes[8];
    u32 pixelSimdWidth;  // 1392
    u8 byte1396;
    f32 scale;  // 1397
    // The `moduleProgram` that the module returned for each shader object.
    PerStage<u64> shaders;  // 1401
    u64 amplificationShader;
    u64 meshShader;
    u8 byte1457;
    StageHashRecord vertexHashes;  // 1458
    StageHashRecord hullHashes;
    StageHashRecord domainHashes;
    StageHashRecord geometryHashes;
    u64 preGsLinkKey;             // 1714
    StageHashRecord pixelHashes;  // 1722
    StageHashRecord gap1786[2];
    PerStage<ShaderHash128> shaderHashes;  // 1914
    ShaderHash128 amplificationShaderHash;
    ShaderHash128 meshShaderHash;
    const SignatureProgram* signature;  // 2026
    u32 words2034[8];
    u32 blendClasses[8];  // 2066
    u32 word2098;
    u64 instrumentationContext;  // 2102
    u8 isInstrumented;
    u32 flags;  // 2111
    // 0 for the final programs, else for quick ones that the final programs replace later.
    u8 compileMode;  // 2115
    u8 byte2116;
    u16 word2117;
    PerStage<StageArrays> arrays;     // 2119
    Array<const u32[4]> commonArray;  // 2359
    u8 deviceOption;                  // 2371
    u64 deviceOptionWord;
    const void* vertexLinkage;  // 2380
    const StageLinkage* hullLinkage;
    const StageLinkage* domainLinkage;
    const GeometryLinkage* geometryLinkage;
    const PixelLinkage* pixelLinkage;
    const CompiledPreGsLinkProgram* preGsLink;  // 2420
    u64 compileContext;
};
static_assert(sizeof(GraphicsCompileInputs) == 2436);
static_assert(offsetof(GraphicsCompileInputs, viewInstancing) == 1340 &&
              offsetof(GraphicsCompileInputs, outputChannels) == 1376 &&
              offsetof(GraphicsCompileInputs, shaders) == 1401 &&
              offsetof(GraphicsCompileInputs, vertexHashes) == 1458 &&
              offsetof(GraphicsCompileInputs, preGsLinkKey) == 1714 &&
              offsetof(GraphicsCompileInputs, shaderHashes) == 1914 &&
              offsetof(GraphicsCompileInputs, signature) == 2026 &&
              offsetof(GraphicsCompileInputs, flags) == 2111 &&
              offsetof(GraphicsCompileInputs, arrays) == 2119 &&
              offsetof(GraphicsCompileInputs, commonArray) == 2359 &&
              offsetof(GraphicsCompileInputs, hullLinkage) == 2388 &&
              offsetof(GraphicsCompileInputs, preGsLink) == 2420);

// The inputs for a mesh pipeline, whose stages are all compiled by one call.
struct [[gnu::packed]] LinkedCompileInput {
    GraphicsCompileInputs common;
    u32 releaseMask;  // 2436: a bit for each injected stage
    u32 presenceMask;
    u8 gap2444[768];
    ddi::StencilFaceDescription stencilFaces[2];  // 3212
    u8 stencilReadMask;
    u8 stencilWriteMask;
    u32 blendClasses[8];  // 3246
    u32 forcedSampleCount;
    // The sample count of a pipeline without render targets, else 0.
    u32 targetlessSampleCount;
    u32 sampleCount;
    u8 gap3290[16];
};
static_assert(sizeof(LinkedCompileInput) == 3306 && offsetof(LinkedCompileInput, stencilFaces) == 3212 &&
              offsetof(LinkedCompileInput, blendClasses) == 3246);

struct [[gnu::packed]] PipelineDescription {
    ddi::RasterizerDescription rasterizer;
    ddi::BlendDescription blend;
    ddi::DepthStencilDescription depthStencil;
    u32 topologyType;
    u32 targetCount;  // 500
    ddi::Format targetFormats[8];
    u8 gap536[32];
    ViewInstancing viewInstancing;  // 568
    u32 sampleMask;
    u8 outputChannels[8];
    u8 targetBytes[8];
    u8 gap612[9];
};
static_assert(sizeof(PipelineDescription) == 621 && offsetof(PipelineDescription, viewInstancing) == 568);

}  // namespace siblings
