#pragma once

#include "cmdlist/command_list.h"

// With view instancing the GPU draws each instance once for each active view. The vertex shader finds the
// view from the instance's number and from a list of the views among its constants. Vertex elements that step
// by instance would run ahead, so draws that fetch some are recorded once for each view.

namespace BRIVO {

void SetViewInstanceMask(CommandList& list, u32 mask);

bool UsesViewInstancing(const GraphicsPipelineState& pipeline);
ActiveViews ActiveViewsOf(const CommandList& list, const GraphicsPipelineState& pipeline);
// The draws that follow are for all active views: they multiply their instances by the count.
void ApplyViewInstancing(CommandList& list, const GraphicsPipelineState& pipeline);

// The commands that follow draw these views. The list is ready to draw.
void ShowViews(CommandList& list, ActiveViews views);

// Where only the GPU knows the number of instances, it is given the work once for each active view: `record`
// writes it. The list is ready to draw.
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
