#include "cmdlist/draw/output_merger.h"

#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// Puts a state where the GPU reads it, and points the GPU there.
template <class Pointer, class State>
[[gnu::always_inline]] inline void EmitDynamicState(CommandList& list, const State& state) {
    const CommandSpace space = list.memory.dynamicState.Reserve(sizeof state, 64);
    ::new (space.cpu) State(state);
    Pointer pointer;
    pointer.Put(Pointer::State, static_cast<u32>(space.gpuAddress));
    pointer.Put(Pointer::IsValid, true);
    new (list.streams[BufferKind::Graphics]) Pointer(pointer);
}

}  // namespace

void OmSetBlendFactor(CommandList& list, const std::array<f32, 4>* factor) {
    list.state.draws.blendFactor = *Require(factor);
    list.state.dirty.Set(Dirty::BlendFactor);
}

void OmSetStencilRef(CommandList& list, u32 reference) {
    list.state.draws.stencilReference = static_cast<u8>(reference);
    list.state.dirty.Set(Dirty::DepthStencil);
}

void EmitBlendFactor(CommandList& list) {
    EmitDynamicState<CmdColorCalculatorPointer>(
        list, ColorCalculatorState{.blendFactor = list.state.draws.blendFactor});
}

void EmitBlendState(CommandList& list, const GraphicsPipelineState& pipeline) {
    EmitDynamicState<CmdBlendStatePointer>(list, pipeline.blocks.blendTable);
}

void EmitDepthStencil(CommandList& list, const GraphicsPipelineState& pipeline) {
    CmdDepthStencil command = pipeline.blocks.depthStencil.With(list.state.draws.stencilReference);
    if (list.state.draws.samplesDepth) [[unlikely]] {
        for (const Field field :
             {CmdDepthStencil::TestsStencil, CmdDepthStencil::WritesStencil, CmdDepthStencil::IsTwoSided})
            command.Set(field, false);
    }
    new (list.streams[BufferKind::Graphics]) CmdDepthStencil(command);
    if (pipeline.ConstantsOf(Stage::Pixel).stencilReference) list.state.dirty.Set(Dirty::StageBlocks);
}

}  // namespace BRIVO
