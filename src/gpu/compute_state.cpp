#include "gpu/compute_state.h"

#include <algorithm>

namespace BRIVO {

namespace {

using FrontEnd = CmdComputeFrontEnd;

void EmitStall(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
}

}  // namespace

u32 LoadedKernels::EmitComputeState(const ComputeKernel& kernel, const Target& target) {
    if (CanShare(kernel.frontEnd)) {
        Share(kernel.frontEnd);
    } else {
        StartOver(kernel.frontEnd, target);
    }
    kernels_[kernelCount_] = kernel.descriptor;
    loadCommand_->length = (kernelCount_ + 1) * sizeof(KernelDescriptor);
    return kernelCount_++;
}

bool LoadedKernels::CanShare(const CmdComputeFrontEnd& frontEnd) const {
    const auto isSame = [&](Field field) { return frontEnd.Get(field) == frontEnd_.Get(field); };
    return kernelCount_ != 0 && kernelCount_ < MostKernels && isSame(FrontEnd::Scratch) &&
           isSame(FrontEnd::ScratchOfThread) && isSame(FrontEnd::ThreadLimit);
}

// The stage data of all kernels must fit: as many entries as the neediest allows, as large as the largest.
void LoadedKernels::Share(const CmdComputeFrontEnd& frontEnd) {
    constexpr Field Entries = FrontEnd::StageDataEntries, EntrySize = FrontEnd::StageDataEntrySize;
    frontEnd_.Set(Entries, std::min(frontEnd.Get(Entries), frontEnd_.Get(Entries)));
    frontEnd_.Set(EntrySize, std::max(frontEnd.Get(EntrySize), frontEnd_.Get(EntrySize)));
    for (const Field field : {Entries, EntrySize})
        frontEndCommand_->dwords[field.dword] = frontEnd_.dwords[field.dword];
}

void LoadedKernels::StartOver(const CmdComputeFrontEnd& frontEnd, const Target& target) {
    kernelCount_ = 0;
    CommandBuffer& buffer = target.buffer;
    const CommandSpace kernels = target.dynamicState.Reserve(MostKernels * sizeof(KernelDescriptor), 64);

    if (target.switches.writeFlushBeforeCompute) new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    EmitStall(buffer);
    frontEndCommand_ = new (buffer) CmdComputeFrontEnd(frontEnd);
    new (buffer) CmdComputeStateFlush;
    if (target.switches.scratchAtomicAroundWalker)
        new (buffer) CmdMemoryAtomic{.destination = target.postSyncAddress};
    loadCommand_ =
        new (buffer) CmdKernelDescriptorLoad{.length = 0, .start = static_cast<u32>(kernels.gpuAddress)};

    frontEnd_ = frontEnd;
    kernels_ = reinterpret_cast<KernelDescriptor*>(kernels.cpu);
}

}  // namespace BRIVO
