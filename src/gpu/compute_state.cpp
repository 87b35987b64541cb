#include "gpu/compute_state.h"

#include <algorithm>

#include "gpu/streamer_commands.h"
#include "siblings/compiled_programs.h"

namespace BRIVO {

namespace {

using FrontEnd = CmdComputeFrontEnd;

// Returns how many sets of a kernel's constants fit into the on-chip memory.
u32 StageDataEntries(u32 stageDataBytes, u32 registersOfOne) {
    constexpr u32 Reserved = 64, Max = 128;
    const u32 registers = stageDataBytes / RegisterBytes;
    if (registersOfOne == 0 || registers <= Reserved) return 1;
    return std::clamp((registers - Reserved) / registersOfOne, 1u, Max);
}

}  // namespace

void ComputeKernel::TakeCommandsOf(const siblings::CompiledCsProgram& program) {
    static_assert(sizeof frontEnd == sizeof program.frontEnd && sizeof walker == sizeof program.walker &&
                  sizeof descriptor == sizeof program.interfaceDescriptor);
    std::memcpy(frontEnd.dwords.data(), program.frontEnd, sizeof frontEnd);
    std::memcpy(descriptor.dwords.data(), program.interfaceDescriptor, sizeof descriptor);
    std::memcpy(walker.dwords.data(), program.walker, sizeof walker);
}

void ComputeKernel::DivideStageData(u32 stageDataBytes, u32 constantBytes) {
    const u32 registers = base::DivideUp(constantBytes, RegisterBytes);
    frontEnd.Set(FrontEnd::StageDataEntries, StageDataEntries(stageDataBytes, registers));
    frontEnd.Overwrite(FrontEnd::StageDataEntrySize, registers);
}

u64 ScratchBytesFor(const HardwareSwitches& switches, u32 bytesOfThread) {
    constexpr u32 Factor = 7;
    return Factor * switches.threadUnits * bytesOfThread;
}

u32 LoadedKernels::EmitComputeState(const ComputeKernel& kernel, const Target& target) {
    if (!CanShare(kernel.frontEnd)) {
        StartOver(kernel.frontEnd, target);
    } else if (kernel.frontEnd.Get(FrontEnd::Scratch) != frontEnd_.Get(FrontEnd::Scratch)) {
        ChangeScratch(kernel.frontEnd, target.buffer);
    } else {
        Share(kernel.frontEnd);
    }
    kernels_[kernelCount_] = kernel.descriptor;
    loadCommand_->length = (kernelCount_ + 1) * sizeof(KernelDescriptor);
    return kernelCount_++;
}

bool LoadedKernels::CanShare(const CmdComputeFrontEnd& frontEnd) const {
    const auto isSame = [&](FrontEnd::Field field) { return frontEnd.Get(field) == frontEnd_.Get(field); };
    return kernelCount_ != 0 && kernelCount_ < maxKernels_ && isSame(FrontEnd::ScratchOfThread) &&
           isSame(FrontEnd::ThreadLimit);
}

// The stage data must suit all kernels: the smallest number of entries, each of the largest size.
void LoadedKernels::Share(const CmdComputeFrontEnd& frontEnd) {
    constexpr auto Entries = FrontEnd::StageDataEntries, EntrySize = FrontEnd::StageDataEntrySize;
    frontEnd_.Set(Entries, std::min(frontEnd.Get(Entries), frontEnd_.Get(Entries)));
    frontEnd_.Set(EntrySize, std::max(frontEnd.Get(EntrySize), frontEnd_.Get(EntrySize)));
    for (const auto field : {Entries, EntrySize})
        frontEndCommand_->dwords[field.dword] = frontEnd_.dwords[field.dword];
}

// Writes another front-end state, but keeps the array of descriptors.
void LoadedKernels::ChangeScratch(const CmdComputeFrontEnd& frontEnd, CommandBuffer& buffer) {
    const u32 kernelCount = std::exchange(kernelCount_, 0);  // after a failure, the next kernel starts over
    EmitCsStall(buffer);
    frontEndCommand_ = new (buffer) CmdComputeFrontEnd(frontEnd);
    new (buffer) CmdComputeStateFlush;
    loadCommand_ = new (buffer) CmdKernelDescriptorLoad{.length = 0, .start = kernelsAddress_};
    frontEnd_ = frontEnd;
    kernelCount_ = kernelCount;
}

void LoadedKernels::StartOver(const CmdComputeFrontEnd& frontEnd, const Target& target) {
    kernelCount_ = 0;
    CommandBuffer& buffer = target.buffer;
    const CommandSpace kernels = target.dynamicState.Reserve(maxKernels_ * sizeof(KernelDescriptor), 64);

    EmitWriteFlushIfRequired(buffer, target.switches);
    EmitCsStall(buffer);
    frontEndCommand_ = new (buffer) CmdComputeFrontEnd(frontEnd);
    new (buffer) CmdComputeStateFlush;
    EmitScratchAtomicIfRequired(buffer, target.switches, target.postSyncAddress);
    kernelsAddress_ = static_cast<u32>(kernels.gpuAddress);
    loadCommand_ = new (buffer) CmdKernelDescriptorLoad{.length = 0, .start = kernelsAddress_};

    frontEnd_ = frontEnd;
    kernels_ = reinterpret_cast<KernelDescriptor*>(kernels.cpu);
}

}  // namespace BRIVO
