#pragma once

#include "cmdlist/command_list.h"

// With view instancing the GPU draws each instance once for each active view. The vertex shader finds the
// view from the instance's number and from a list of the views among its constants. Vertex elements that step
// by instance would advance too fast, so draws that fetch such elements are recorded once for each view.

namespace BRIVO {

void SetViewInstanceMask(CommandList& list, u32 mask);

bool UsesViewInstancing(const GraphicsPipelineState& pipeline);
ActiveViews ActiveViewsOf(const CommandList& list, const GraphicsPipelineState& pipeline);
// Makes the draws that follow show all active views: they multiply their instances by the number of views.
void ApplyViewInstancing(CommandList& list, const GraphicsPipelineState& pipeline);

// Makes the commands that follow draw only these views. The list must be ready to draw.
void ShowViews(CommandList& list, ActiveViews views);

// Calls `record` once for each active view. Used for draws whose number of instances only the GPU knows, and
// for those with vertex elements that step by instance. The list must be ready to draw.
template <class Record>
void DrawPerView(CommandList& list, Record&& record) {
    const GraphicsPipelineState& pipeline = *list.state.draws.pipeline;
    if (!UsesViewInstancing(pipeline)) return record();
    const ActiveViews all = ActiveViewsOf(list, pipeline);
    for (u32 i = 0; i < all.count; ++i) {
        ShowViews(list, {1, all.IndexOf(i)});
        record();
    }
}

}  // namespace BRIVO
