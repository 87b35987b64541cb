#include "gpu/compute_state.h"

#include <algorithm>

namespace BRIVO {

namespace {

// In the front end's `limits`
constexpr u32 ThreadLimit = 0xFFFF0000;
constexpr u32 StageDataEntries = 0xFF00;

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
    return kernelCount_ != 0 && kernelCount_ < MostKernels && frontEnd.scratch == frontEnd_.scratch &&
           ((frontEnd.limits ^ frontEnd_.limits) & ThreadLimit) == 0;
}

// The stage data of all kernels must fit: as many entries as the neediest allows, as large as the largest.
void LoadedKernels::Share(const CmdComputeFrontEnd& frontEnd) {
    const u32 entries = std::min(frontEnd.limits & StageDataEntries, frontEnd_.limits & StageDataEntries);
    frontEnd_.limits = (frontEnd_.limits & ~StageDataEntries) | entries;
    frontEnd_.stageData = std::max(frontEnd.stageData, frontEnd_.stageData);
    frontEndCommand_->limits = frontEnd_.limits;
    frontEndCommand_->stageData = frontEnd_.stageData;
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
