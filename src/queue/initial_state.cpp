#include "queue/initial_state.h"

#include "core/adapter.h"
#include "gpu/state_bases.h"

namespace BRIVO {

namespace {

void EmitRegisterWrite(CommandBuffer& buffer, u32 offset, u32 value) {
    new (buffer) CmdRegisterWrite{.offset = offset, .value = value};
}

// Each pipeline is selected once, so that the GPU has a valid state for both. It is left in 3D mode.
void EmitPipelineModes(CommandBuffer& buffer, const HardwareSwitches& switches) {
    new (buffer) CmdPipelineSelect{CmdPipelineSelect::Compute};
    if (switches.frontEndStateOnSelect) {
        new (buffer) CmdComputeFrontEnd;
        new (buffer) CmdComputeStateFlush;
    }
    EmitRegisterWrite(buffer, Register::PipelineMode, 0x60000160);
    new (buffer) CmdPipelineSelect{CmdPipelineSelect::Graphics};
    EmitRegisterWrite(buffer, Register::PipelineMode, 0x60000060);
}

void EmitEmptyBindingTables(CommandBuffer& buffer, const HardwareSwitches& switches) {
    for (const Stage stage : Stages) new (buffer) CmdBindingTable{CmdBindingTable::Header(stage), 0};
    if (switches.bindingTablesByCommand) {
        EmitRegisterWrite(buffer, Register::BindingTableMode2, 0x00100010);
    } else {
        EmitRegisterWrite(buffer, Register::BindingTableMode, 0x10001000);
        EmitRegisterWrite(buffer, Register::BindingTableMode2, 0x00900090);
    }
}

// A size has 32 bits: a window of 4 GiB loses its last page.
u32 SizeOf(const ddi::AddressWindow& window) {
    constexpr u64 Largest = 0xFFFFF000;
    return static_cast<u32>(std::min<u64>(window.end - window.base, Largest)) & ~0xFFFu;
}

void EmitStateBases(CommandBuffer& buffer, const Device& device) {
    const ddi::AddressWindow instructions = device.memory.Window(AddressRange::Instructions);
    const ddi::AddressWindow dynamicState = device.memory.Window(AddressRange::DynamicState);
    CmdStateBases bases = EncodeStateBases(device.adapter.layoutModule.Caches());
    SetBase(bases.generalState, instructions.base);
    SetBase(bases.dynamicState, dynamicState.base);
    SetBase(bases.indirectObjects, dynamicState.base);
    SetBase(bases.instructions, instructions.base);
    SetBase(bases.bindlessSurfaceStates, 0);
    bases.generalStateSize = bases.instructionsSize = SizeOf(instructions) | CmdStateBases::Changes;
    bases.dynamicStateSize = bases.indirectObjectsSize = SizeOf(dynamicState) | CmdStateBases::Changes;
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
    constexpr u64 AddressOfPage = 0xFFFFFFFFF000;
    const HardwareSwitches& switches = device.switches;
    EmitPipelineModes(buffer, switches);
    EmitEmptyBindingTables(buffer, switches);
    new (buffer) CmdDrawingRectangle{.body = {0, 0x3FFF3FFF, 0}};
    new (buffer) CmdLineParameters{.body = {0x54549292, 0x35359292}};
    new (buffer) OpaqueCommand<0x784C0000, 2>;
    EmitStateBases(buffer, device);

    PreemptionCommands preemption = device.systemRoutine.Commands();
    base::Store<u64>(preemption.contextSaveBase.body, 0, contextSaveAddress & AddressOfPage);
    new (buffer) PreemptionCommands(preemption);

    EmitRegisterWrite(buffer, Register::QueueMode, switches.extendedQueueMode ? 0x005009D0 : 0x00100990);
    new (buffer) CmdSamplePattern;
    EmitPageTableWork(buffer, device);
}

}  // namespace BRIVO
