#include "cmdlist/draw/graphics_pipeline.h"

#include "cmdlist/draw/output_merger.h"
#include "cmdlist/draw/push_constant_space.h"
#include "cmdlist/draw/render_targets.h"
#include "cmdlist/draw/viewports.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// `previous` is null where the GPU's state is not known.
void EmitBlocks(CommandList& list, const GraphicsPipelineState& pipeline, BlockSet set,
                const PipelineBlocks* previous) {
    RecordingState& state = list.state;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    const PipelineBlocks& blocks = pipeline.blocks;
    if (set.Has(Block::SamplePattern)) {
        set.Remove(Block::SamplePattern);  // the application's own positions come first
        state.dirty.Set(Dirty::SamplePattern);
    }
    EncodeTransitionBlocks(buffer, blocks, set, previous);
    if ((pipeline.stages & ~state.draws.bindings.stagesWithSpace) != 0)
        AllocatePushConstants(list, pipeline.stages);
    if (set.Has(Block::VertexElements)) buffer.Write(&blocks.vertexElements, blocks.vertexElements.Size());
    if (set.Has(Block::BlendTable)) EmitBlendState(list, pipeline);
    if (set.Has(Block::DepthStencil)) {
        state.dirty.Set(Dirty::DepthStencil);
        RefreshViewportState(list, pipeline);
    }
    if (set.Has(Block::Multisample) && NullTargetOf(pipeline) != state.draws.targets.nullTarget)
        state.dirty.Set(Dirty::RenderTargets);  // a new table: earlier draws keep their null target
}

[[gnu::noinline]] void ReemitGraphicsState(CommandList& list, const GraphicsPipelineState& pipeline) {
    RecordingState& state = list.state;
    state.selection.SelectPipeline(pipeline.mode, list.streams[BufferKind::Graphics], list.device.switches);
    EmitBlocks(list, pipeline, BlockSet::All(), nullptr);
    StageBindings& bindings = state.draws.bindings;
    for (const Stage stage : Stages) bindings.stagesTold |= StageBit(stage);
    bindings.stagesWithTables = StageBit(Stage::Hull) | StageBit(Stage::Geometry);
    state.dirty.Set(Dirty::ViewInstances | Dirty::StencilCacheMode);
}

}  // namespace

void EmitGraphicsPipelineState(CommandList& list, const GraphicsPipelineState& pipeline) {
    DirtyFlags& dirty = list.state.dirty;
    const GraphicsPipelineState* previous = list.state.draws.pipeline;
    const bool isLost = dirty.Any(Dirty::GraphicsStateLost);
    if (!isLost && previous == &pipeline) return;

    // Should memory run out, nobody takes the halves of two pipelines for one.
    dirty.Set(Dirty::GraphicsStateLost | Dirty::StageBlocks);
    if (isLost) {
        ReemitGraphicsState(list, pipeline);
    } else {
        EmitBlocks(list, pipeline, pipeline.DiffStateGroups(*previous), &previous->blocks);
        if (pipeline.usesViewInstancing || previous->usesViewInstancing) dirty.Set(Dirty::ViewInstances);
        if (list.device.adapter.profile.PixelShaderTracking) dirty.Set(Dirty::StencilCacheMode);
    }
    if (previous != nullptr && ClampsScissors(pipeline) != ClampsScissors(*previous))
        dirty.Set(Dirty::Scissors);
    list.state.draws.pipeline = &pipeline;
    dirty.Clear(Dirty::GraphicsStateLost);
}

}  // namespace BRIVO
