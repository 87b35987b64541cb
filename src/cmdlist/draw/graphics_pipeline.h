#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/draw/output_merger.h"
#include "pipeline/graphics_pipeline_state.h"

// Applications change the pipeline state for every few draws, so the usual change is inline.

namespace BRIVO {

// Writes the vertex elements if they are in `set`, and raises the flags of the list's state that depends on
// other blocks in `set`.
void EmitOwnBlocks(CommandList& list, const GraphicsPipelineState& pipeline, BlockSet set);

// Writes what differs from `previous`, the pipeline state that the GPU has. Writes everything if `previous`
// is null, because the GPU's state is unknown.
[[gnu::always_inline]] inline void EmitGraphicsPipelineState(CommandList& list,
                                                             const GraphicsPipelineState& pipeline,
                                                             const GraphicsPipelineState* previous) {
    const BlockSet set = previous != nullptr ? pipeline.DiffStateGroups(*previous) : BlockSet::All();
    BlockSet copied = set;
    copied.Remove(Block::SamplePattern);  // the application's own positions take precedence

    // If memory runs out below, the next draw writes the whole pipeline state again.
    list.state.dirty.Set(Dirty::GraphicsStateLost);
    EncodeTransitionBlocks(list.streams[BufferKind::Graphics], pipeline.blocks, copied,
                           previous != nullptr ? &previous->blocks : nullptr);
    if (set.Has(Block::BlendTable)) EmitBlendState(list, pipeline);
    if (set.HasAny(Block::VertexElements, Block::SamplePattern, Block::DepthStencil, Block::Multisample,
                   Block::PixelShaderExtra))
        EmitOwnBlocks(list, pipeline, set);
    list.state.draws.pipeline = &pipeline;
    list.state.dirty.Clear(Dirty::GraphicsStateLost);
}

void FlushAnyPipelineState(CommandList& list, const GraphicsPipelineState& bound, RootValues rootValues);

// Selects the graphics buffer and writes the bound pipeline state, or the twin or variant that replaces it.
// Writes only what differs from the last one, unless other work has run since. Raises the flags of the state
// that depends on the pipeline state. Returns false and does nothing while no graphics pipeline state with a
// vertex shader is bound.
[[gnu::always_inline]] inline bool FlushPipelineState(CommandList& list, RootValues rootValues) {
    const GraphicsPipelineState* pipeline = AsGraphics(list.state.pipeline);
    if (pipeline == nullptr || !pipeline->Has(Stage::Vertex)) return false;
    const DrawState& draws = list.state.draws;
    if (!draws.isPlain || !pipeline->isPlain || pipeline->MayBeReplaced() ||
        list.state.dirty.Any(Dirty::GraphicsStateLost)) {
        FlushAnyPipelineState(list, *pipeline, rootValues);
        return true;
    }
    // Both pipeline states are plain: they read only the root arguments, so no constants change.
    if (pipeline != draws.pipeline) EmitGraphicsPipelineState(list, *pipeline, draws.pipeline);
    list.state.dirty.Clear(Dirty::GraphicsPipeline);
    return true;
}

}  // namespace BRIVO
