#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/draw/root_table_tracking.h"

namespace BRIVO {

inline void BindPipelineState(RecordingState& state, const PipelineState& pipeline) {
    state.pipeline = &pipeline;
    if (pipeline.mode.kind == PipelineKind::Compute) [[unlikely]]
        state.computeMode = pipeline.mode;
    // Both: work of the other kind has to find out that it has no pipeline state any more.
    state.dirty.Set(Dirty::GraphicsPipeline | Dirty::ComputePipeline);
}

// Out of line, so that the entry saves no register.
[[gnu::noinline]] inline void ApplyPipelineState(CommandList& list, const PipelineState& pipeline) {
    const PipelineState& best = pipeline.TwinOrSelf();
    if (list.state.draws.rootTables != nullptr) HandOnRootTables(list, best);
    BindPipelineState(list.state, best);
}

// The next draw or dispatch writes it. The build of its twin is asked for here.
inline void SetPipelineState(CommandList& list, const PipelineState& pipeline) {
    if (pipeline.MayBeReplaced() || list.state.draws.rootTables != nullptr) [[unlikely]]
        return ApplyPipelineState(list, pipeline);
    BindPipelineState(list.state, pipeline);
}

}  // namespace BRIVO
