#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

void OmSetBlendFactor(CommandList& list, const std::array<f32, 4>* factor);
void OmSetStencilRef(CommandList& list, u32 reference);

// Writes a state to GPU memory, and the command that points to it.
template <class Pointer, class State>
[[gnu::always_inline]] inline void EmitDynamicState(CommandList& list, const State& state) {
    const CommandSpace space = list.memory.dynamicState.Reserve(sizeof state, 64);
    ::new (space.cpu) State(state);
    Pointer pointer;
    pointer.Put(Pointer::State, static_cast<u32>(space.gpuAddress));
    pointer.Put(Pointer::IsValid, true);
    new (list.streams[BufferKind::Graphics]) Pointer(pointer);
}

void EmitBlendFactor(CommandList& list);
[[gnu::always_inline]] inline void EmitBlendState(CommandList& list, const GraphicsPipelineState& pipeline) {
    EmitDynamicState<CmdBlendStatePointer>(list, pipeline.blocks.blendTable);
}
// Writes the pipeline state's depth and stencil tests, with the list's stencil reference.
void EmitDepthStencil(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
