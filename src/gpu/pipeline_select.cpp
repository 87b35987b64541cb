#include "gpu/pipeline_select.h"

#include "gpu/commands/compute.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

// Selecting another mode divides the on-chip memory again. Before that, all work must be finished and the
// caches must be flushed.
void EmitPipelineSwitchFlushes(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::ReadInvalidate};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
}

}  // namespace

bool PipelineSelection::SelectPipeline(const PipelineSelectRecord& mode, CommandBuffer& buffer,
                                       const HardwareSwitches& switches, bool isForMachineLearning) {
    if (mode == selected_ && !isForMachineLearning) return false;
    const bool changesPipeline = mode.kind != selected_.kind || isForMachineLearning;
    const bool entersCompute = changesPipeline && mode.kind == PipelineKind::Compute;

    EmitPipelineSwitchFlushes(buffer);
    if (changesPipeline) {
        const u32 pipeline = entersCompute ? CmdPipelineSelect::Compute : CmdPipelineSelect::Graphics;
        new (buffer)
            CmdPipelineSelect{pipeline | (isForMachineLearning ? CmdPipelineSelect::ForMachineLearning : 0)};
    }
    if (entersCompute && switches.frontEndStateOnSelect) {
        new (buffer) CmdComputeFrontEnd(CmdComputeFrontEnd::Minimal());
        new (buffer) CmdComputeStateFlush;
    }
    if (mode.memoryDivision != selected_.memoryDivision)
        new (buffer) CmdRegisterWrite{.offset = Register::OnChipMemoryDivision, .value = mode.memoryDivision};
    selected_ = mode;
    return true;
}

void EmitStageDataAllocation(CommandBuffer& buffer, const HardwareSwitches& switches) {
    constexpr u32 EntryBytes = 64, Unit = 8192, FirstUnit = 4;
    const u32 entries = switches.StageDataEntries();
    const u32 end = FirstUnit + (entries * EntryBytes + Unit - 1) / Unit;
    new (buffer) CmdStageData{CmdStageData::Header(Stage::Vertex),
                              CmdStageData::Start.Encode(FirstUnit) | CmdStageData::Entries.Encode(entries)};
    for (const Stage stage : {Stage::Hull, Stage::Domain, Stage::Geometry})
        new (buffer) CmdStageData{CmdStageData::Header(stage), CmdStageData::Start.Encode(end)};
}

}  // namespace BRIVO
