#pragma once

#include <cstddef>

#include "base/handle.h"
#include "ddi/fixed_states.h"
#include "ddi/library_reference.h"
#include "ddi/samples.h"

// How the runtime describes pipeline states. The handles of objects that a pipeline does not have are null.

namespace ddi {

struct StripCut {
    enum : u32 { None, At16Bits, At32Bits };
};

struct ViewInstancing {
    static constexpr u32 Masking = 1;  // of `flags`: the command list selects the views that are drawn
    struct Location {
        u32 viewport;
        u32 arrayIndex;
    };
    u32 count;
    const Location* locations;
    u32 flags;
};
static_assert(sizeof(ViewInstancing) == 24);

struct CreatePipelineLibraryArguments {
    u64 size;  // 0 for a new library
    const void* serialized;
};

// The newest form. Older interfaces lack the last fields.
struct PipelineStateDescription {
    using Handle = const BRIVO::HandleRecord*;
    Handle computeShader;
    Handle vertexShader;
    Handle pixelShader;
    Handle domainShader;
    Handle hullShader;
    Handle geometryShader;
    Handle rootSignature;
    Handle blendState;
    u32 sampleMask;
    Handle rasterizerState;
    Handle depthStencilState;
    Handle elementLayout;
    u32 stripCutValue;
    u32 topologyType;
    u32 targetCount;
    Format targetFormats[MaxRenderTargets];
    Format depthStencilFormat;
    SampleDescription samples;
    u32 nodeMask;
    LibraryReference library;       // from interface 10 on
    ViewInstancing viewInstancing;  // from interface 30 on
    Handle meshShader;              // from interface 70 on
    Handle amplificationShader;
};
static_assert(sizeof(PipelineStateDescription) == 216 && offsetof(PipelineStateDescription, library) == 160);
inline constexpr std::size_t PipelineStateBytesWithoutLibrary = offsetof(PipelineStateDescription, library);
inline constexpr std::size_t PipelineStateBytesWithoutViews =
    offsetof(PipelineStateDescription, viewInstancing);
inline constexpr std::size_t PipelineStateBytesWithoutMesh = offsetof(PipelineStateDescription, meshShader);

struct OlderCreatePipelineStateArguments {  // interface 2
    BRIVO::HandleRecord* pipelineState;
    PipelineStateDescription description;
};

}  // namespace ddi
