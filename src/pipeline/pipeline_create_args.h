#pragma once

#include <array>
#include <vector>

#include "ddi/pipeline_state.h"

namespace BRIVO {

struct BlendState;
struct DepthStencilState;
struct ElementLayout;
struct GraphicsShader;
struct RasterizerState;
class RootSignature;

// The plain values of a graphics pipeline state. Stored blobs have them in this order.
struct CompactGraphicsArgs {
    u32 topologyType;
    u32 targetCount;
    ddi::SampleDescription samples;  // as drawn: the driver may override the application
    u32 sampleMask;
    u32 stripCutValue;
    ddi::Format depthStencilFormat;
    std::array<ddi::Format, ddi::MaxRenderTargets> targetFormats;
};
static_assert(sizeof(CompactGraphicsArgs) == 60);

// What a graphics pipeline state is made from. Objects that it does not have are null; the others outlive it.
struct PipelineCreateArgs : CompactGraphicsArgs {
    const GraphicsShader* vertexShader;
    const GraphicsShader* hullShader;
    const GraphicsShader* domainShader;
    const GraphicsShader* geometryShader;
    const GraphicsShader* pixelShader;
    const GraphicsShader* amplificationShader;
    const GraphicsShader* meshShader;
    const RootSignature* signature;
    const ElementLayout* elementLayout;
    const RasterizerState* rasterizer;
    const BlendState* blend;
    const DepthStencilState* depthStencil;
    std::vector<ddi::ViewInstancing::Location> views;
    u32 viewFlags;
    u64 runtimeHandle;
    bool isSingleSampled;              // only set if the driver forces a single sample
    bool hasExtensionRequest = false;  // the application has sent a request for this pipeline state

    void SetValues(const CompactGraphicsArgs& values) { CompactGraphicsArgs::operator=(values); }
    bool HasMeshStages() const { return amplificationShader != nullptr || meshShader != nullptr; }
};

}  // namespace BRIVO
