#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/draw/root_table_tracking.h"

namespace BRIVO {

inline void BindPipelineState(RecordingState& state, const PipelineState& pipeline) {
    state.pipeline = &pipeline;
    state.isPipelineCompute = pipeline.mode.kind == PipelineKind::Compute;
    if (state.isPipelineCompute) [[unlikely]]
        state.computeMode = pipeline.mode;
    // Raises both flags: a list has one pipeline state, so binding one for draws leaves dispatches without
    // any, and vice versa.
    state.dirty.Set(Dirty::GraphicsPipeline | Dirty::ComputePipeline);
}

// Out of line, so that the entry need not save registers.
[[gnu::noinline]] inline void ApplyPipelineState(CommandList& list, const PipelineState& pipeline) {
    const PipelineState& best = pipeline.TwinOrSelf();
    if (list.state.draws.rootTables != nullptr) TransferRootTables(list, best);
    BindPipelineState(list.state, best);
}

// Binds a pipeline state, which the next draw or dispatch writes. Replaces a quick build with its twin, the
// final build, if that is ready; otherwise requests the twin.
inline void SetPipelineState(CommandList& list, const PipelineState& pipeline) {
    if (pipeline.MayBeReplaced() || list.state.draws.rootTables != nullptr) [[unlikely]]
        return ApplyPipelineState(list, pipeline);
    BindPipelineState(list.state, pipeline);
}

}  // namespace BRIVO
