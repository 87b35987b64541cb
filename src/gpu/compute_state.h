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

// A kernel as dispatches use it: commands made when its program was placed in GPU memory.
struct ComputeKernel {
    void TakeCommandsOf(const siblings::CompiledCsProgram& program);
    // In which its groups find the local memory that they need.
    const PipelineSelectRecord& Mode() const {
        return descriptor.Get(KernelDescriptor::LocalMemory) != 0 ? ComputeModeWithLocalMemory : ComputeMode;
    }
    // Divides that much on-chip memory into entries that hold the kernel's constants.
    void DivideStageData(u32 stageDataBytes, u32 constantBytes);

    CmdComputeFrontEnd frontEnd;
    KernelDescriptor descriptor;
    CmdComputeWalker walker;
};

// For all threads that the GPU can run.
u64 ScratchBytesFor(const HardwareSwitches& switches, u32 bytesOfThread);

// The kernels that walkers of a command list can start. Those with the same demands share one front-end
// state: a new one only adds its descriptor.
class LoadedKernels {
  public:
    struct Target {
        CommandBuffer& buffer;
        ChunkArena& dynamicState;
        const HardwareSwitches& switches;
        u64 postSyncAddress;  // gets what nobody reads
    };

    // That many share one array of descriptors.
    explicit constexpr LoadedKernels(u32 mostKernels) : mostKernels_(mostKernels) {}

    // Returns the number under which walkers find the kernel.
    u32 EmitComputeState(const ComputeKernel& kernel, const Target& target);
    // What other work does to the GPU's state ends the sharing.
    void Forget() { kernelCount_ = 0; }
    bool WereUsed() const { return frontEndCommand_ != nullptr; }

  private:
    bool CanShare(const CmdComputeFrontEnd& frontEnd) const;
    void Share(const CmdComputeFrontEnd& frontEnd);
    void ChangeScratch(const CmdComputeFrontEnd& frontEnd, CommandBuffer& buffer);
    void StartOver(const CmdComputeFrontEnd& frontEnd, const Target& target);

    // The commands in force. Their memory is only written: their values are kept here.
    CmdComputeFrontEnd frontEnd_;
    CmdComputeFrontEnd* frontEndCommand_ = nullptr;
    CmdKernelDescriptorLoad* loadCommand_ = nullptr;
    KernelDescriptor* kernels_ = nullptr;
    u32 kernelsAddress_ = 0;
    u32 kernelCount_ = 0;
    u32 mostKernels_;
};

// The walker's dword that names the constants. Its lowest bits are the program's.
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

// Some GPUs need it before they load kernel descriptors. `postSyncAddress` gets what nobody reads.
inline void EmitScratchAtomicIfRequired(CommandBuffer& buffer, const HardwareSwitches& switches,
                                        u64 postSyncAddress) {
    if (switches.scratchAtomicAroundWalker) new (buffer) CmdMemoryAtomic{.destination = postSyncAddress};
}

// Some GPUs need it behind a walker.
inline void EmitComputeStateFlushIfNeeded(CommandBuffer& buffer, const KernelDescriptor& kernel,
                                          const HardwareSwitches& switches) {
    if (switches.flushAfterWalker && !kernel.SharesBetweenThreads()) new (buffer) CmdComputeStateFlush;
}

}  // namespace BRIVO
