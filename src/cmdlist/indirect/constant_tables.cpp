#include "cmdlist/indirect/constant_tables.h"

#include "cmdlist/draw/draws.h"
#include "cmdlist/draw/stage_bindings.h"

namespace BRIVO {

namespace {

static_assert(ConstantTableRow::TableStride == StateHeap::BindingTableAlignment &&
              ConstantTableRow::StateStride == ConstantTableEntries * StateHeap::SurfaceStateSize);

ConstantTableRow BuildTableRow(CommandList& list, const IndirectCall& call, Stage stage, u64 rootArguments) {
    const GraphicsPipelineState& pipeline = *list.state.draws.pipeline;
    const StageConstants::RootBuffer& view = pipeline.ConstantsOf(stage).buffer2;
    const u32 viewPatch = view.registers != 0 ? call.signature.LookupRootPatchIndex(view.rootOffset)
                                              : RunTimeParameters::NoPatch;

    CmdConstants command = EncodeStageConstants(list, pipeline, stage);
    if (viewPatch != RunTimeParameters::NoPatch)
        command.registers[StageBuffer] = static_cast<u16>(view.registers);
    const auto build = [&](u64 number) {
        command.addresses[RootBuffer] = rootArguments + number * call.signature.rootArgumentSize;
        return BuildConstantTable(list.memory.surfaceStates, command);
    };
    const ConstantTable first = build(0);
    for (u32 number = 1; number < call.maximumCount; ++number) build(number);
    return {first.pointer, viewPatch, view.offset, static_cast<u32>(first.stageBufferState - rootArguments)};
}

}  // namespace

GeneratedTables BuildGeneratedTables(CommandList& list, const IndirectCall& call) {
    assert(call.maximumCount <= MaxCommandsWithTables);
    const u32 tables = ConstantTables * call.maximumCount;
    const u32 rootBytes = call.signature.rootArgumentSize * call.maximumCount;
    MakeRoomForBindingTables(
        list, tables * ConstantTableRow::TableStride / sizeof(u32),
        tables * ConstantTableEntries + base::DivideUp(rootBytes, StateHeap::SurfaceStateSize));
    EmitGraphicsStageBindings(list);

    GeneratedTables built{list.memory.surfaceStates.ReserveStateHeapSpace(rootBytes).gpuAddress};
    for (std::size_t row = 0; row < built.rows.size(); ++row) {
        const Stage stage = StagesWithTables[row];
        if (list.state.draws.pipeline->ConstantsOf(stage).readsThroughBindingTable)
            built.rows[row] = BuildTableRow(list, call, stage, built.rootArguments);
    }
    return built;
}

}  // namespace BRIVO
