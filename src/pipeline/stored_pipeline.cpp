#include "pipeline/stored_pipeline.h"

#include "pipeline/compute_pipeline_state.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// A kernel with bindings of its own is not stored: the stored form has no room for the bindings, and without
// them the kernel would get wrong arguments.
StoredCompute ContentOf(const ComputePipelineState& pipeline) {
    if (pipeline.compiled.bindings != nullptr) return {};
    return {pipeline.compiled.program};
}

std::optional<StoredGraphics::StreamOutputCommands> StreamOutputOf(const GraphicsPipelineState& pipeline) {
    const GraphicsShader* shader = pipeline.arguments.geometryShader;
    if (shader == nullptr || shader->source.streamOutput == nullptr) return std::nullopt;
    const auto& entries = shader->source.streamOutput->declarationEntries;
    return {
        {pipeline.blocks.streamOut, pipeline.blocks.streamOutDeclarations, static_cast<u32>(entries.size())}};
}

StoredGraphics ContentOf(const GraphicsPipelineState& pipeline) {
    const PipelineCreateArgs& arguments = pipeline.arguments;
    return {.values = arguments,
            .viewCount = static_cast<u32>(arguments.views.size()),
            .viewFlags = arguments.viewFlags,
            .isSingleSampled = arguments.isSingleSampled,
            .blendsAdditively = pipeline.blendsAdditively,
            .blocks = pipeline.blocks,
            .programs = pipeline.programs,
            .stageData = pipeline.blocks.stageData,
            .streamOutput = StreamOutputOf(pipeline)};
}

}  // namespace

StoredPipeline StoredPipeline::Of(const PipelineState& pipeline) {
    const u32 buildMode = pipeline.CurrentBuildMode();
    if (pipeline.mode.kind == PipelineKind::Compute)
        return {buildMode, ContentOf(static_cast<const ComputePipelineState&>(pipeline))};
    return {buildMode, ContentOf(static_cast<const GraphicsPipelineState&>(pipeline))};
}

void StoredGraphics::PutValuesInto(PipelineCreateArgs& arguments) const {
    const auto isMissing = [](const GraphicsShader* shader, const auto& program) {
        return shader != nullptr && shader->source.HasCode() && program == nullptr;
    };
    if (isMissing(arguments.vertexShader, programs.vertex) ||
        isMissing(arguments.hullShader, programs.hull) ||
        isMissing(arguments.domainShader, programs.domain) ||
        isMissing(arguments.geometryShader, programs.geometry) ||
        isMissing(arguments.pixelShader, programs.pixel) || arguments.views.size() != viewCount) {
        throw Exception(E_INVALIDARG);
    }
    arguments.SetValues(values);
    arguments.viewFlags = viewFlags;
    arguments.isSingleSampled = isSingleSampled;
}

}  // namespace BRIVO
