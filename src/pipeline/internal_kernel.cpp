#include "pipeline/internal_kernel.h"

#include <algorithm>

#include "core/device.h"
#include "gpu/pipeline_select.h"
#include "gpu/streamer_commands.h"
#include "shader/program.h"

namespace BRIVO {

namespace {

constexpr u32 SavedComputeInvocations = Register::General(3);
constexpr u32 IndirectDataAlignment = 64;

void EmitWideRegisterCopy(CommandBuffer& buffer, u32 source, u32 destination) {
    new (buffer) CmdRegisterCopy{.source = source, .destination = destination};
    new (buffer) CmdRegisterCopy{.source = source + 4, .destination = destination + 4};
}

}  // namespace

InternalKernel::InternalKernel(Device& device, const siblings::CompiledCsProgram& program,
                               const siblings::SignatureProgram& signature, PooledLinearBuffer& descriptors)
    : swapsGroupCounts_(program.tail.dispatchMode == siblings::ProgramTail::SwapsGroupCounts) {
    device.programs.Put(BytesOf(program.kernels[0]), code);
    commands_.TakeCommandsOf(program);
    for (u64 at = 0; at < signature.parameterOffsetBytes; at += sizeof(u64))
        parameterOffsets_.push_back(static_cast<u32>(base::Load<u64>(signature.parameterOffsets, at)));

    const std::span<const u8> defaults = BytesOf(program.defaultConstants);
    const u64 defaultsStart = base::AlignUp(u64{signature.argumentBytes}, RegisterBytes) +
                              u64{program.tail.driverConstantSlots} * RegisterBytes;
    constants_.resize(base::AlignUp(defaultsStart + defaults.size(), IndirectDataAlignment));
    base::CopyBytes(defaults, constants_.data() + defaultsStart);

    commands_.DivideStageData(device.switches.StageDataSize(ComputeMode.StageDataSize()),
                              program.constantBytes);
    commands_.descriptor.Set(KernelDescriptor::Code, static_cast<u32>(code.gpuAddress));
    commands_.walker.Set(CmdComputeWalker::IsPredicated, false);
    commands_.walker.Set(CmdComputeWalker::IndirectDataSize, static_cast<u32>(constants_.size()));

    const CommandSpace descriptor = descriptors.Reserve(sizeof(KernelDescriptor), 64);
    base::Store<KernelDescriptor>(descriptor.cpu, 0, commands_.descriptor);
    descriptorAddress_ = static_cast<u32>(descriptor.gpuAddress);
}

CommandSpace InternalKernel::ReserveConstants(ChunkArena& memory) const {
    const CommandSpace block = memory.Reserve(constants_.size(), IndirectDataAlignment);
    base::CopyBytes(constants_, block.cpu);
    return block;
}

void InternalKernel::EmitDispatch(CommandBuffer& buffer, const HardwareSwitches& switches,
                                  const CommandSpace& constants, u32 groups, u64 postSyncAddress) const {
    EmitWriteFlushIfRequired(buffer, switches);
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    new (buffer) CmdComputeFrontEnd(commands_.frontEnd);
    new (buffer) CmdComputeStateFlush;
    if (postSyncAddress != 0) EmitScratchAtomicIfRequired(buffer, switches, postSyncAddress);
    new (buffer) CmdKernelDescriptorLoad{.length = sizeof(KernelDescriptor), .start = descriptorAddress_};

    CmdComputeWalker& walker = *EmitComputeWalker(buffer, commands_.walker, switches);
    walker.dwords[CmdComputeWalker::IndirectData.dword] =
        IndirectDataOf(commands_.walker, constants.gpuAddress);
    walker.Overwrite(CmdComputeWalker::GroupsX, swapsGroupCounts_ ? 1 : groups);
    walker.Overwrite(CmdComputeWalker::GroupsY, swapsGroupCounts_ ? groups : 1);
    walker.Overwrite(CmdComputeWalker::GroupsZ, 1);
    if (postSyncAddress != 0) EmitComputeStateFlushIfNeeded(buffer, commands_.descriptor, switches);
}

// Running threads still change the counter of compute invocations, so it is saved and restored only after all
// threads have finished.
void EmitSaveComputeInvocations(CommandBuffer& buffer) {
    EmitCsStall(buffer);
    EmitWideRegisterCopy(buffer, Register::ComputeInvocations, SavedComputeInvocations);
}

void EmitRestoreComputeInvocations(CommandBuffer& buffer) {
    EmitCsStall(buffer);
    EmitWideRegisterCopy(buffer, SavedComputeInvocations, Register::ComputeInvocations);
}

}  // namespace BRIVO
