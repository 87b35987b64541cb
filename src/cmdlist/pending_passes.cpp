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

// Makes room for an image's passes before their first command, so that running out of memory cannot cut one
// off half-way. The sizes are generous, and leave room for restoring the bindings and closing the list.
void MakeRoomForPasses(CommandList& list, const Resource& image) {
    constexpr u64 MaxSlices = 2, MaxDispatches = MaxSlices * (5 + 2);
    constexpr u64 CommandsOfDispatch = 768, ConstantsOfDispatch = 4096, DescriptorsOfDispatch = 576;
    constexpr u64 CommandsAround = 1024, CommandsOfResolves = MaxSlices * 8192;

    if (CommandBuffer* selected = list.streams.Selected()) selected->MakeRoom(CommandsAround);
    list.streams[BufferKind::Graphics].MakeRoom(CommandsAround);
    list.streams[BufferKind::Compute].MakeRoom(MaxDispatches * CommandsOfDispatch + CommandsAround);
    if (image.HasAuxiliary(AuxMask::FastClear | AuxMask::Lossless))
        list.streams[BufferKind::BuiltIn].MakeRoom(CommandsOfResolves + CommandsAround);
    list.memory.constants.MakeRoom(MaxDispatches * ConstantsOfDispatch);
    list.memory.dynamicState.MakeRoom(MaxDispatches * DescriptorsOfDispatch);
}

// The application's root arguments are restored from a copy of the RootArguments object. Their values need no
// copy, as the arguments of another signature get new memory.
void RecordPassesAndRestoreBindings(CommandList& list) {
    RecordingState& state = list.state;
    const PipelineState* const pipeline = state.pipeline;
    const bool isPipelineCompute = state.isPipelineCompute;
    const PipelineSelectRecord computeMode = state.computeMode;
    const RootArguments arguments = state.ArgumentsOf(PipelineKind::Compute);
    const BoundHeaps heaps = state.heaps;

    NotifyPendingResources(list);
    IncludePipelineResidency(list);  // Close leaves this out if no pipeline state is bound by then

    state.pipeline = pipeline;
    state.isPipelineCompute = isPipelineCompute;
    state.computeMode = computeMode;
    state.ArgumentsOf(PipelineKind::Compute) = arguments;
    state.dirty.Set(Dirty::GraphicsPipeline | Dirty::ComputePipeline | Dirty::ComputeArguments);
    if (state.heaps != heaps) BindDescriptorHeaps(list, heaps);
}

}  // namespace

void QueuePasses(CommandList& list, const Resource& image) {
    PendingPasses& pending = list.state.pendingPasses;
    if ((list.engines & ddi::CommandListEngines::Graphics) == 0 || pending.areBeingRecorded) return;
    if (!HasPassThatIsOn(list.device.passes, image.Passes()) ||
        base::Contains(pending.images, image.Presented()))
        return;
    // If memory runs out, the image is presented without the passes.
    if (Failed(Guard([&] { pending.images.push_back(image.Presented()); }))) return;
    if (list.device.hasD3D9On12) RecordPassesAndRestoreBindings(list);
}

void UnqueuePasses(CommandList& list, const Resource& image) {
    PendingPasses& pending = list.state.pendingPasses;
    if (!pending.areBeingRecorded) std::erase(pending.images, image.Presented());
}

// Throws nothing: a pass stops at its first failure.
void NotifyPendingResources(CommandList& list) {
    PendingPasses& pending = list.state.pendingPasses;
    pending.areBeingRecorded = true;
    for (const auto& presented : pending.images) {
        presented->UseIfAlive([&list](const Resource& image) {
            if (Failed(Guard([&] { MakeRoomForPasses(list, image); }))) return;
            image.Passes().RecordPasses(list.handle);
        });
    }
    pending.areBeingRecorded = false;
    pending.images.clear();
}

}  // namespace BRIVO
