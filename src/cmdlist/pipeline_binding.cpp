#include "cmdlist/pipeline_binding.h"

#include "cmdlist/command_list.h"

namespace BRIVO {

void SetPipelineState(CommandList& list, const PipelineState& pipeline) {
    list.state.pipeline = &pipeline;
    list.state.dirty.Set(pipeline.mode.kind == PipelineKind::Compute ? Dirty::ComputePipeline
                                                                     : Dirty::GraphicsPipeline);
}

void EmitBufferSwitchSync(CommandList& list, BufferKind next) {
    RecordingState& state = list.state;
    const HardwareSwitches& switches = list.device.switches;
    CommandBuffer& buffer =
        list.streams.Selected() != nullptr ? *list.streams.Selected() : list.streams[next];
    switch (next) {
        case BufferKind::Graphics:
            state.selection.SelectPipeline(GraphicsMode, buffer, switches);
            state.dirty.Set(DisturbedByOtherWork);
            break;
        case BufferKind::BuiltIn:
            state.selection.SelectPipeline(GraphicsMode, buffer, switches);
            EmitStageDataAllocation(buffer, switches);
            break;
        case BufferKind::Compute:  // each dispatch selects the mode that its kernel wants
            state.dirty.Set(Dirty::ComputeStateLost);
            break;
        case BufferKind::MachineLearning:
            state.selection.SelectPipeline(ComputeMode, buffer, switches);
            break;
    }
}

void EmitCloseComputeState(CommandList& list) {
    RecordingState& state = list.state;
    const HardwareSwitches& switches = list.device.switches;
    if (state.dispatches.kernels.WereUsed()) {
        CommandBuffer& buffer = list.GetCurrentCommandBuffer();
        state.selection.SelectPipeline(ComputeMode, buffer, switches);
        new (buffer) CmdRegisterWrite{.offset = Register::CloseMarker, .value = 0x100};
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::GenericStateClear};
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
        new (buffer) CmdComputeFrontEnd(CmdComputeFrontEnd::Least());
        new (buffer) CmdRegisterWrite{.offset = Register::CloseMarker, .value = 0};
        new (buffer) CmdComputeStateFlush;
    }
    if (list.streams.Selected() != nullptr)
        state.selection.SelectPipeline(GraphicsMode, *list.streams.Selected(), switches);
}

}  // namespace BRIVO
