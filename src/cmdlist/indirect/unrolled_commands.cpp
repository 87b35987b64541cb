#include "cmdlist/indirect/unrolled_commands.h"

#include "cmdlist/draw/view_instancing.h"

namespace BRIVO {

namespace {

// The registers that the values of an argument record are loaded into, in their order.
constexpr u32 DrawRegisters[] = {Register::VertexCount, Register::InstanceCount, Register::StartVertex,
                                 Register::StartInstance};
constexpr u32 IndexedDrawRegisters[] = {Register::VertexCount, Register::InstanceCount, Register::StartVertex,
                                        Register::BaseVertex, Register::StartInstance};
constexpr u32 DispatchRegisters[] = {Register::GroupsX, Register::GroupsY, Register::GroupsZ};
constexpr u32 SwappedDispatchRegisters[] = {Register::GroupsY, Register::GroupsX, Register::GroupsZ};

// Numbers of general registers.
enum : u32 { CommandCount = 0, CommandsNeeded = 1, IsWithinCount = 5, ApplicationPredicate = 6 };

// The longest block: a test of the count, five loads, and a walker with all commands that may surround it.
constexpr u32 MaxBlockBytes = 384;

// Skips the commands that follow unless the count includes command `number`. They still obey the
// application's predicate. Loads the count each time: commands around a walker may overwrite its register.
void BeginCountedBlock(CommandBuffer& buffer, u64 countAddress, u32 number) {
    using Alu = CmdAluProgram;
    using Register::General, Register::PredicateResult;
    new (buffer) CmdRegisterCopy{.source = PredicateResult, .destination = General(ApplicationPredicate)};
    new (buffer) CmdRegisterLoad{.offset = General(CommandCount), .source = countAddress};
    new (buffer) CmdRegisterWrite{.offset = General(CommandCount) + 4, .value = 0};
    new (buffer) CmdRegisterWrite{.offset = General(CommandsNeeded), .value = number + 1};
    new (buffer) CmdRegisterWrite{.offset = General(CommandsNeeded) + 4, .value = 0};
    new (buffer) Alu{.instructions = {Alu::Instruction(Alu::Load, Alu::SourceA, CommandCount),
                                      Alu::Instruction(Alu::Load, Alu::SourceB, CommandsNeeded),
                                      Alu::Instruction(Alu::Subtract),
                                      Alu::Instruction(Alu::StoreInverted, IsWithinCount, Alu::Carry)}};
    new (buffer) CmdRegisterCopy{.source = General(IsWithinCount), .destination = PredicateResult};
    new (buffer) CmdSetPredicate{CmdSetPredicate::On};
    new (buffer) CmdRegisterCopy{.source = General(ApplicationPredicate), .destination = PredicateResult};
}

void EndCountedBlock(CommandBuffer& buffer) {
    new (buffer) CmdSetPredicate{CmdSetPredicate::Off};
    new (buffer) CmdRegisterCopy{.source = Register::General(ApplicationPredicate),
                                 .destination = Register::PredicateResult};
}

// Loads an argument record into `registers`. Only the last load is synchronous: it waits for all of them.
void LoadArgumentRecord(CommandBuffer& buffer, u64 record, std::span<const u32> registers) {
    for (const u32 offset : registers.first(registers.size() - 1)) {
        new (buffer) CmdRegisterLoad{CmdRegisterLoad::Asynchronous, offset, record};
        record += sizeof(u32);
    }
    new (buffer) CmdRegisterLoad{.offset = registers.back(), .source = record};
}

template <class EmitWork>
void EmitUnrolledBlock(CommandBuffer& buffer, const IndirectCall& call, u32 number,
                       std::span<const u32> registers, const EmitWork& emitWork) {
    buffer.MakeRoom(MaxBlockBytes);
    if (call.count) BeginCountedBlock(buffer, call.count.address, number);
    LoadArgumentRecord(buffer, call.arguments.address + u64{number} * call.signature.byteStride, registers);
    emitWork();
    if (call.count) EndCountedBlock(buffer);
}

}  // namespace

void ExecuteIndirectDraws(CommandList& list, const IndirectCall& call) {
    using Draw = CmdDrawPrimitive;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    const bool isIndexed = call.signature.hasDrawIndexed;
    const std::span<const u32> registers =
        isIndexed ? std::span<const u32>(IndexedDrawRegisters) : DrawRegisters;
    const auto emitDraw = [&] {
        new (buffer) Draw{Draw::PredicatedIndirect, isIndexed ? Draw::Indexed : Draw::Sequential};
    };
    for (u32 i = 0; i < call.maximumCount; ++i)
        DrawPerView(list, [&] { EmitUnrolledBlock(buffer, call, i, registers, emitDraw); });
}

void ExecuteIndirectDispatches(CommandList& list, const IndirectCall& call,
                               const ComputePipelineState& pipeline) {
    CommandBuffer& buffer = list.streams[BufferKind::Compute];
    const HardwareSwitches& switches = list.device.switches;
    CmdComputeWalker walker = list.state.dispatches.walker;
    walker.Set(CmdComputeWalker::IsIndirect, true);
    walker.dwords[CmdComputeWalker::IndirectData.dword] = list.state.dispatches.indirectData;
    const auto emitWalker = [&] {
        EmitComputeWalker(buffer, walker, switches);
        EmitComputeStateFlushIfNeeded(buffer, pipeline.kernel.descriptor, switches);
    };
    for (u32 i = 0; i < call.maximumCount; ++i)
        EmitUnrolledBlock(buffer, call, i,
                          pipeline.swapsGroupCounts ? SwappedDispatchRegisters : DispatchRegisters,
                          emitWalker);
}

}  // namespace BRIVO
