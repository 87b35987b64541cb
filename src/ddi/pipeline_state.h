#pragma once

#include "base/handle.h"

// How the runtime describes pipeline states. Objects are named by their handles; those that a pipeline does
// not have are null.

namespace ddi {

struct SampleDescription {
    u32 count;
    u32 quality;
};

// The part that all interfaces share; newer ones append to it.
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
    u32 targetFormats[8];
    u32 depthStencilFormat;
    SampleDescription samples;
};

struct OlderCreatePipelineStateArguments {  // interface 2
    BRIVO::HandleRecord* pipelineState;
    PipelineStateDescription description;
};

}  // namespace ddi
