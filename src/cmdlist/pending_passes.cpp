#include "cmdlist/pending_passes.h"

#include "base/table.h"
#include "cmdlist/command_list.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

bool HasPassThatIsOn(const PassSwitches& switches, const ResourcePasses& image) {
    return (image.antiAliasing != nullptr && switches.antiAliases) ||
           (image.sharpening != nullptr && switches.sharpens);
}

// The values of the application's root arguments stay where they are: each new signature gets new memory.
void RecordPassesAndRestoreBindings(CommandList& list) {
    RecordingState& state = list.state;
    const PipelineState* const pipeline = state.pipeline;
    const PipelineSelectRecord computeMode = state.computeMode;
    const RootArguments arguments = state.ArgumentsOf(PipelineKind::Compute);
    const BoundHeaps heaps = state.heaps;

    NotifyPendingResources(list);
    IncludePipelineResidency(list);  // while the passes' pipeline states are bound

    state.pipeline = pipeline;
    state.computeMode = computeMode;
    state.ArgumentsOf(PipelineKind::Compute) = arguments;
    state.dirty.Set(Dirty::GraphicsPipeline | Dirty::ComputePipeline | Dirty::ComputeArguments);
    BindDescriptorHeaps(list, heaps);
}

}  // namespace

void QueuePasses(CommandList& list, const Resource& image) {
    PendingPasses& pending = list.state.pendingPasses;
    if ((list.engines & ddi::CommandListEngines::Graphics) == 0 || pending.areBeingRecorded) return;
    if (!HasPassThatIsOn(list.device.passes, image.Passes()) || base::Contains(pending.images, &image))
        return;
    // Without memory the image is presented as it is.
    if (Failed(Guard([&] { pending.images.push_back(&image); }))) return;
    if (list.device.hasD3D9On12) RecordPassesAndRestoreBindings(list);
}

// The passes call entries, so nothing is thrown here.
void NotifyPendingResources(CommandList& list) {
    PendingPasses& pending = list.state.pendingPasses;
    pending.areBeingRecorded = true;
    for (const Resource* image : pending.images) image->Passes().RecordPasses(list.handle);
    pending.areBeingRecorded = false;
    pending.images.clear();
}

}  // namespace BRIVO
