#include "cmdlist/draw/graphics_pipeline.h"

#include "cmdlist/draw/instrumented_shaders.h"
#include "cmdlist/draw/push_constant_space.h"
#include "cmdlist/draw/render_targets.h"
#include "cmdlist/draw/viewports.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

void ReemitGraphicsState(CommandList& list, const GraphicsPipelineState& pipeline) {
    list.state.selection.SelectPipeline(pipeline.mode, list.streams[BufferKind::Graphics],
                                        list.device.switches);
    StageBindings& bindings = list.state.draws.bindings;
    for (const Stage stage : Stages) bindings.stagesWithGpuConstants |= StageBit(stage);
    bindings.stagesWithTables = StageBit(Stage::Hull) | StageBit(Stage::Geometry);
    list.state.dirty.Set(Dirty::StageBlocks | Dirty::ViewInstances | Dirty::StencilCacheMode);
    EmitGraphicsPipelineState(list, pipeline, nullptr);
}

void SwitchTo(CommandList& list, const GraphicsPipelineState& pipeline) {
    const GraphicsPipelineState& previous = *list.state.draws.pipeline;
    if (&pipeline == &previous) return;
    list.state.dirty.Set(Dirty::StageBlocks);
    if (pipeline.usesViewInstancing || previous.usesViewInstancing)
        list.state.dirty.Set(Dirty::ViewInstances);
    if (list.device.adapter.profile.PixelShaderTracking) list.state.dirty.Set(Dirty::StencilCacheMode);
    EmitGraphicsPipelineState(list, pipeline, &previous);
}

// If the null target changes, the targets are bound again in a new binding table: earlier draws keep theirs.
void FixNullRenderTarget(CommandList& list, const GraphicsPipelineState& pipeline) {
    if (NullTargetOf(pipeline) != list.state.draws.targets.nullTarget)
        list.state.dirty.Set(Dirty::RenderTargets);
}

}  // namespace

void EmitOwnBlocks(CommandList& list, const GraphicsPipelineState& pipeline, BlockSet set) {
    DirtyFlags& dirty = list.state.dirty;
    const DrawState& draws = list.state.draws;
    const CmdVertexElements& elements = pipeline.blocks.vertexElements;
    if (set.Has(Block::VertexElements)) list.streams[BufferKind::Graphics].Write(&elements, elements.Size());
    if (set.Has(Block::SamplePattern)) dirty.Set(Dirty::SamplePattern);
    if (set.Has(Block::DepthStencil)) {
        dirty.Set(Dirty::DepthStencil);
        RefreshViewportState(list, pipeline);
    }
    if (set.Has(Block::Multisample)) FixNullRenderTarget(list, pipeline);
    if (set.Has(Block::PixelShaderExtra) && draws.pipeline != nullptr &&
        ClampsScissors(pipeline) != ClampsScissors(*draws.pipeline))
        dirty.Set(Dirty::Scissors);
}

void FlushAnyPipelineState(CommandList& list, const GraphicsPipelineState& bound, RootValues rootValues) {
    DirtyFlags& dirty = list.state.dirty;
    const GraphicsPipelineState& pipeline =
        bound.MayBeReplaced() ? *AsGraphics(&SelectPipelineVariant(list, bound, rootValues)) : bound;
    list.state.draws.isPlain = false;
    dirty.Set(Dirty::GraphicsPipeline);
    list.SwitchCommandBuffer(BufferKind::Graphics);
    dirty.Any(Dirty::GraphicsStateLost) ? ReemitGraphicsState(list, pipeline) : SwitchTo(list, pipeline);
    if ((pipeline.stages & ~list.state.draws.bindings.stagesWithSpace) != 0)
        AllocatePushConstants(list, pipeline.stages);

    // Dirty::GraphicsPipeline stays raised if every draw must call this function.
    if (list.device.adapter.instrumentation.IsAttached()) {
        InstrumentDraw(list, pipeline);
    } else if (!bound.MayBeReplaced()) {
        dirty.Clear(Dirty::GraphicsPipeline);
    }
}

}  // namespace BRIVO
