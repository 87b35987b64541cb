#pragma once

#include "gpu/arena.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/compute.h"
#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"
#include "gpu/pipeline_select.h"

namespace siblings {
struct CompiledCsProgram;
}

namespace BRIVO {

// The commands that dispatches use to start a kernel, made when its program is placed in GPU memory.
struct ComputeKernel {
    void TakeCommandsOf(const siblings::CompiledCsProgram& program);
    // The pipeline mode to select for the kernel. It depends on whether thread groups need local memory.
    const PipelineSelectRecord& Mode() const {
        return descriptor.Get(KernelDescriptor::LocalMemory) != 0 ? ComputeModeWithLocalMemory : ComputeMode;
    }
    // Divides `stageDataBytes` of on-chip memory into entries that hold the kernel's constants.
    void DivideStageData(u32 stageDataBytes, u32 constantBytes);

    CmdComputeFrontEnd frontEnd;
    KernelDescriptor descriptor;
    CmdComputeWalker walker;
};

// Returns the size of the scratch memory for all threads that the GPU can run.
u64 ScratchBytesFor(const HardwareSwitches& switches, u32 bytesOfThread);

// The kernels that walkers of a command list can start. Those with the same requirements share one front-end
// state: another such kernel only adds its descriptor.
class LoadedKernels {
  public:
    struct Target {
        CommandBuffer& buffer;
        ChunkArena& dynamicState;
        const HardwareSwitches& switches;
        u64 postSyncAddress;  // written to, but never read
    };

    // Up to `maxKernels` kernels share one array of descriptors.
    explicit constexpr LoadedKernels(u32 maxKernels) : maxKernels_(maxKernels) {}

    // Returns the kernel's number for CmdComputeWalker::Kernel.
    u32 EmitComputeState(const ComputeKernel& kernel, const Target& target);
    // Call it after other work has changed the GPU's state: the next kernel then writes a new front-end
    // state.
    void Forget() { kernelCount_ = 0; }
    bool WereUsed() const { return frontEndCommand_ != nullptr; }

  private:
    bool CanShare(const CmdComputeFrontEnd& frontEnd) const;
    void Share(const CmdComputeFrontEnd& frontEnd);
    void ChangeScratch(const CmdComputeFrontEnd& frontEnd, CommandBuffer& buffer);
    void StartOver(const CmdComputeFrontEnd& frontEnd, const Target& target);

    // The commands that were written last, to be patched for further kernels. `frontEnd_` is a copy of the
    // front-end command, because command memory is never read.
    CmdComputeFrontEnd frontEnd_;
    CmdComputeFrontEnd* frontEndCommand_ = nullptr;
    CmdKernelDescriptorLoad* loadCommand_ = nullptr;
    KernelDescriptor* kernels_ = nullptr;
    u32 kernelsAddress_ = 0;
    u32 kernelCount_ = 0;
    u32 maxKernels_;
};

// Returns the walker's dword `IndirectData` with the address of the constants. Keeps the flags of the program
// in its lowest bits.
inline u32 IndirectDataOf(const CmdComputeWalker& walker, u64 constants) {
    constexpr Field IndirectData = CmdComputeWalker::IndirectData;
    return IndirectData.Replace(walker.dwords[IndirectData.dword], static_cast<u32>(constants));
}

// Starts a kernel. The caller fills in the numbers of groups.
inline CmdComputeWalker* EmitComputeWalker(CommandBuffer& buffer, const CmdComputeWalker& walker,
                                           const HardwareSwitches& switches) {
    const bool hasBracket = switches.registerBracketAroundWalker;
    if (hasBracket) [[unlikely]]
        new (buffer) CmdRegisterWrite{.offset = Register::General(0), .value = ~0u};
    auto* written = new (buffer) CmdComputeWalker(walker);
    if (hasBracket) [[unlikely]]
        new (buffer) CmdRegisterWrite{.offset = Register::General(0), .value = 0};
    return written;
}

// Writes a dummy atomic, which some GPUs need before they load kernel descriptors. `postSyncAddress` is
// written to, but never read.
inline void EmitScratchAtomicIfRequired(CommandBuffer& buffer, const HardwareSwitches& switches,
                                        u64 postSyncAddress) {
    if (switches.scratchAtomicBeforeKernels) new (buffer) CmdMemoryAtomic{.destination = postSyncAddress};
}

// Some GPUs need a flush after a kernel that uses neither local memory nor a barrier.
inline void EmitComputeStateFlushIfNeeded(CommandBuffer& buffer, const KernelDescriptor& kernel,
                                          const HardwareSwitches& switches) {
    if (switches.flushAfterWalker && !kernel.SharesBetweenThreads()) new (buffer) CmdComputeStateFlush;
}

}  // namespace BRIVO
