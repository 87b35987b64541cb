#pragma once

#include <span>

#include "ddi/pipeline_state.h"
#include "shader/variant_values.h"

// What the programs of a graphics pipeline state are compiled from.

namespace BRIVO {

struct GraphicsProgramState;

// The driver's copy of a stream-output declaration.
struct StreamOutput {
    std::vector<ddi::StreamOutputEntry> declarationEntries;
    std::vector<u32> bufferStrides;
    u32 rasterizedStream;
};

// The parts of a shader object that its programs depend on.
struct StageSource {
    u64 moduleShader = 0;  // the compiler module's handle of the shader
    u64 bytecodeHash = 0;  // 0 without code
    ShaderHash128 shaderHash{};
    u64 creationHash = 0;  // of the shader's hash, creation flags and stream output
    u32 simdWidth = 0;     // from the application's profile; 0 if it sets none
    const StreamOutput* streamOutput = nullptr;

    // False for a geometry shader that only declares stream output.
    bool HasCode() const { return bytecodeHash != 0; }
};

// Pointers are null for what the pipeline does not have.
struct GraphicsCompileArgs {
    const StageSource *vertex, *hull, *domain, *geometry, *pixel, *amplification, *mesh;
    const ddi::RasterizerDescription* rasterizer;
    const ddi::BlendDescription* blend;
    const ddi::DepthStencilDescription* depthStencil;
    u32 topologyType;
    u32 targetCount;
    std::array<ddi::Format, ddi::MaxRenderTargets> targetFormats;
    ddi::ViewInstancing viewInstancing;
    ddi::SampleDescription samples;
    u32 sampleMask;
    const siblings::SignatureProgram* signature;
    u64 signatureHash;    // of the root signature's description
    u64 runtimePipeline;  // the runtime's handle
    u32 compileMode;      // not 0 for quick programs that final ones replace later
    const VariantValues* variant;
    const GraphicsProgramState* stored;  // the programs from a pipeline library or a cached blob
    u32 injectedStages;                  // a set of `StageBit`s; unless it is empty, no cache is used
};

}  // namespace BRIVO
