#include "cmdlist/pipeline_binding.h"

#include "cmdlist/command_list.h"
#include "cmdlist/draw/stencil_cache_mode.h"
#include "cmdlist/transfer/flushes.h"

namespace BRIVO {

namespace {

void EnterKernelBuffer(RecordingState& state, CommandBuffer& buffer, const HardwareSwitches& switches) {
    state.selection.SelectPipeline(GraphicsMode, buffer, switches);
    // The on-chip memory may still be divided for the last draw, which can belong to an earlier list.
    if (!state.hasStageDataOfBuiltIns) EmitStageDataAllocation(buffer, switches);
    state.hasStageDataOfBuiltIns = true;
}

}  // namespace

void EmitBufferSwitchSync(CommandList& list, BufferKind next) {
    RecordingState& state = list.state;
    const HardwareSwitches& switches = list.device.switches;
    const bool isFirst = list.streams.Selected() == nullptr;
    CommandBuffer& buffer = isFirst ? list.streams[next] : *list.streams.Selected();
    state.dirty.Set(DisturbedByOtherWork | Dirty::ComputeStateLost);
    LeaveStencilCacheMode(list);
    // Earlier lists may have fetched other vertices from the same addresses. Selecting the pipeline
    // invalidates all other caches.
    if (isFirst && next != BufferKind::Copy) EmitVertexFetchInvalidate(list.device, buffer);
    switch (next) {
        case BufferKind::Graphics:
            state.selection.SelectPipeline(GraphicsMode, buffer, switches);
            state.hasStageDataOfBuiltIns = false;
            break;
        case BufferKind::BuiltIn:
            EnterKernelBuffer(state, buffer, switches);
            break;
        case BufferKind::Compute:
            state.selection.SelectPipeline(state.computeMode, buffer, switches);
            break;
        case BufferKind::Copy:  // that engine has no pipelines
            break;
        case BufferKind::MachineLearning:  // each kernel selects the pipeline as it needs it
            state.metaCommandKernels.Forget();
            break;
    }
}

CommandBuffer& EnterComputeBuffer(CommandList& list, const PipelineSelectRecord& mode) {
    list.SwitchCommandBuffer(BufferKind::Compute);
    CommandBuffer& buffer = list.streams[BufferKind::Compute];
    if (list.state.selection.SelectPipeline(mode, buffer, list.device.switches))
        list.state.dirty.Set(Dirty::ComputeStateLost);
    return buffer;
}

void EmitCloseComputeState(CommandList& list) {
    RecordingState& state = list.state;
    const HardwareSwitches& switches = list.device.switches;
    if (state.dispatches.kernels.WereUsed() || state.metaCommandKernels.WereUsed()) {
        CommandBuffer& buffer = list.GetCurrentCommandBuffer();
        state.selection.SelectPipeline(ComputeMode, buffer, switches);
        new (buffer) CmdRegisterWrite{.offset = Register::CloseMarker, .value = 0x100};
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::GenericStateClear};
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
        new (buffer) CmdComputeFrontEnd(CmdComputeFrontEnd::Minimal());
        new (buffer) CmdRegisterWrite{.offset = Register::CloseMarker, .value = 0};
        new (buffer) CmdComputeStateFlush;
    }
    if (list.streams.Selected() != nullptr)
        state.selection.SelectPipeline(GraphicsMode, *list.streams.Selected(), switches);
}

void IncludePipelineResidency(CommandList& list) {
    if (list.state.pipeline == nullptr) return;
    const Device& device = list.device;
    for (const ResidencyValue value :
         {device.programs.Residency(), device.programData.Residency(), device.scratch.Residency(),
          device.workBuffers.Residency(), device.borderColors.Residency()})
        list.state.residency.Include(value);
}

}  // namespace BRIVO
