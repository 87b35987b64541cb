#include "cmdlist/draw/view_instancing.h"

#include "cmdlist/draw/draws.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

ActiveViews ActiveViewsOf(const CommandList& list, const GraphicsPipelineState& pipeline) {
    const PipelineCreateArgs& arguments = pipeline.arguments;
    if (!UsesViewInstancing(pipeline) || arguments.views.empty()) return {};
    const u32 mask =
        arguments.viewFlags == ddi::ViewInstancing::Masking ? list.state.draws.viewInstanceMask : ~0u;
    ActiveViews views{.count = 0};
    for (u32 index = 0; index < std::min<u64>(arguments.views.size(), ActiveViews::Max); ++index) {
        if (base::Bit(mask, index)) views.Add(index);
    }
    return views;
}

void SetViewInstanceMask(CommandList& list, u32 mask) {
    list.state.draws.viewInstanceMask = mask;
    list.state.dirty.Set(Dirty::ViewInstances);
}

bool UsesViewInstancing(const GraphicsPipelineState& pipeline) {
    return pipeline.usesViewInstancing;
}

void ApplyViewInstancing(CommandList& list, const GraphicsPipelineState& pipeline) {
    const ActiveViews views = ActiveViewsOf(list, pipeline);
    if (std::exchange(list.state.draws.views, views) != views) list.state.dirty.Set(Dirty::StageBlocks);
}

void ShowViews(CommandList& list, ActiveViews views) {
    list.state.draws.views = views;
    list.state.dirty.Set(Dirty::StageBlocks | Dirty::ViewInstances);  // the next draw shows all views again
    EmitGraphicsStageBindings(list);
}

}  // namespace BRIVO
