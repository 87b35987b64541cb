#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/draw/output_merger.h"
#include "pipeline/graphics_pipeline_state.h"

// Applications change the pipeline state for every few draws, so the usual change is inline.

namespace BRIVO {

// What a list writes in its own way, and what follows from blocks that seldom differ.
void EmitOwnBlocks(CommandList& list, const GraphicsPipelineState& pipeline, BlockSet set);

// `previous` is null where the GPU's state is not known.
[[gnu::always_inline]] inline void EmitGraphicsPipelineState(CommandList& list,
                                                             const GraphicsPipelineState& pipeline,
                                                             const GraphicsPipelineState* previous) {
    const BlockSet set = previous != nullptr ? pipeline.DiffStateGroups(*previous) : BlockSet::All();
    BlockSet copied = set;
    copied.Remove(Block::SamplePattern);  // the application's own positions come first

    // Should memory run out, nobody takes the halves of two pipelines for one.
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

// Selects the graphics commands and writes the bound pipeline state, or its twin or variant: what differs
// from the one that the GPU has, or all of it behind other work. Raises the flags of the state that follows
// from it. False, and nothing is done, while no graphics pipeline state with a vertex shader is bound.
[[gnu::always_inline]] inline bool FlushPipelineState(CommandList& list, RootValues rootValues) {
    const GraphicsPipelineState* pipeline = AsGraphics(list.state.pipeline);
    if (pipeline == nullptr || !pipeline->Has(Stage::Vertex)) return false;
    const DrawState& draws = list.state.draws;
    if (!draws.isPlain || !pipeline->isPlain || pipeline->MayBeReplaced() ||
        list.state.dirty.Any(Dirty::GraphicsStateLost)) {
        FlushAnyPipelineState(list, *pipeline, rootValues);
        return true;
    }
    // Both have the same constants.
    if (pipeline != draws.pipeline) EmitGraphicsPipelineState(list, *pipeline, draws.pipeline);
    list.state.dirty.Clear(Dirty::GraphicsPipeline);
    return true;
}

}  // namespace BRIVO
