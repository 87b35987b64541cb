#include "gpu/pipeline_select.h"

namespace BRIVO {

bool PipelineSelection::SelectPipeline(const PipelineSelectRecord& mode, CommandBuffer& buffer,
                                       const HardwareSwitches& switches) {
    if (mode == selected_) return false;
    const bool changesPipeline = mode.kind != selected_.kind;
    const bool entersCompute = changesPipeline && mode.kind == PipelineKind::Compute;

    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::ReadInvalidate};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    if (changesPipeline) {
        new (buffer)
            CmdPipelineSelect{entersCompute ? CmdPipelineSelect::Compute : CmdPipelineSelect::Graphics};
    }
    if (entersCompute && switches.frontEndStateOnSelect) {
        new (buffer) CmdComputeFrontEnd{.limits = CmdComputeFrontEnd::OneEntry};
        new (buffer) CmdComputeStateFlush;
    }
    if (mode.memoryDivision != selected_.memoryDivision)
        new (buffer) CmdRegisterWrite{.offset = Register::PipelineMode, .value = mode.memoryDivision};
    selected_ = mode;
    return true;
}

void EmitStageDataAllocation(CommandBuffer& buffer, const HardwareSwitches& switches) {
    constexpr u32 EntryBytes = 64, Unit = 8192, FirstUnit = 4;
    const u32 entries = switches.StageDataEntries();
    const u32 behind = FirstUnit + (entries * EntryBytes + Unit - 1) / Unit;
    new (buffer) CmdStageData{CmdStageData::Header(Stage::Vertex), FirstUnit << 25 | entries};
    for (const Stage stage : {Stage::Hull, Stage::Domain, Stage::Geometry})
        new (buffer) CmdStageData{CmdStageData::Header(stage), behind << 25};
}

}  // namespace BRIVO
