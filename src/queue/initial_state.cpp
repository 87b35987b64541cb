#include "queue/initial_state.h"

#include "core/adapter.h"
#include "gpu/commands/compute.h"
#include "gpu/commands/graphics.h"
#include "gpu/commands/streamer.h"
#include "gpu/pipeline_select.h"
#include "gpu/state_bases.h"

namespace BRIVO {

namespace {

void EmitRegisterWrite(CommandBuffer& buffer, u32 offset, u32 value) {
    new (buffer) CmdRegisterWrite{.offset = offset, .value = value};
}

void EmitPipelineModeSelect(CommandBuffer& buffer, const PipelineSelectRecord& mode,
                            const HardwareSwitches& switches) {
    const bool isCompute = mode.kind == PipelineKind::Compute;
    new (buffer) CmdPipelineSelect{isCompute ? CmdPipelineSelect::Compute : CmdPipelineSelect::Graphics};
    if (isCompute && switches.frontEndStateOnSelect) {
        new (buffer) CmdComputeFrontEnd;
        new (buffer) CmdComputeStateFlush;
    }
    EmitRegisterWrite(buffer, Register::OnChipMemoryDivision, mode.memoryDivision);
}

void EmitEmptyBindingTables(CommandBuffer& buffer, const HardwareSwitches& switches) {
    for (const Stage stage : Stages) new (buffer) CmdBindingTable{CmdBindingTable::Header(stage), 0};
    if (switches.constantsNeedBindingTableCommand) {
        EmitRegisterWrite(buffer, Register::BindingTableMode2, 0x00100010);
    } else {
        EmitRegisterWrite(buffer, Register::BindingTableMode, 0x10001000);
        EmitRegisterWrite(buffer, Register::BindingTableMode2, 0x00900090);
    }
}

void EmitLargestDrawingRectangle(CommandBuffer& buffer) {
    CmdDrawingRectangle rectangle;
    rectangle.Put(CmdDrawingRectangle::Right, CmdDrawingRectangle::LastPixel);
    rectangle.Put(CmdDrawingRectangle::Bottom, CmdDrawingRectangle::LastPixel);
    new (buffer) CmdDrawingRectangle(rectangle);
}

// A size has 32 bits: a window of 4 GiB loses its last page.
u32 SizeOf(const ddi::AddressWindow& window) {
    constexpr u64 Largest = 0xFFFFF000;
    return static_cast<u32>(std::min<u64>(window.end - window.base, Largest));
}

void EmitStateBases(CommandBuffer& buffer, const Device& device) {
    const ddi::AddressWindow instructions = device.memory.Window(AddressRange::Instructions);
    const ddi::AddressWindow dynamicState = device.memory.Window(AddressRange::DynamicState);
    CmdStateBases bases = EncodeStateBases(device.adapter.layoutModule.Caches());
    bases.Change(CmdStateBases::GeneralState, instructions.base);
    bases.Change(CmdStateBases::DynamicState, dynamicState.base);
    bases.Change(CmdStateBases::IndirectObjects, dynamicState.base);
    bases.Change(CmdStateBases::Instructions, instructions.base);
    bases.Change(CmdStateBases::BindlessSurfaceStates, 0);
    bases.Change(CmdStateBases::GeneralStateSize, SizeOf(instructions));
    bases.Change(CmdStateBases::DynamicStateSize, SizeOf(dynamicState));
    bases.Change(CmdStateBases::IndirectObjectsSize, SizeOf(dynamicState));
    bases.Change(CmdStateBases::InstructionsSize, SizeOf(instructions));
    new (buffer) CmdStateBases(bases);
}

void EmitPageTableWork(CommandBuffer& buffer, const Device& device) {
    siblings::SkmTranslationTable* table = device.translationTable.Get();
    if (table == nullptr) return;
    TranslationTableTarget target{buffer, device.switches, device.PostSyncAddress()};
    CallOutside([&] {
        if (table->operations->HasInitialWork(table)) table->operations->WriteInitialWork(table, &target, 0);
    });
}

}  // namespace

void EmitInitialState(CommandBuffer& buffer, const Device& device, u64 contextSaveAddress) {
    const HardwareSwitches& switches = device.switches;
    // Each pipeline is selected once, so that the GPU has a valid state for both.
    EmitPipelineModeSelect(buffer, ComputeMode, switches);
    EmitPipelineModeSelect(buffer, GraphicsMode, switches);
    EmitEmptyBindingTables(buffer, switches);
    EmitLargestDrawingRectangle(buffer);
    new (buffer) CmdLineParameters;
    new (buffer) Cmd784C;
    EmitStateBases(buffer, device);

    PreemptionCommands preemption = device.systemRoutine.Commands();
    preemption.contextSaveBase.Put(CmdContextSaveBase::Address, contextSaveAddress);
    new (buffer) PreemptionCommands(preemption);

    EmitRegisterWrite(buffer, Register::QueueMode, switches.extendedQueueMode ? 0x005009D0 : 0x00100990);
    new (buffer) CmdSamplePattern;
    EmitPageTableWork(buffer, device);
}

}  // namespace BRIVO
