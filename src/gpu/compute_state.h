#pragma once

#include "gpu/arena.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/compute.h"
#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

// A kernel as dispatches use it: commands made when its program was placed in GPU memory.
struct ComputeKernel {
    CmdComputeFrontEnd frontEnd;
    KernelDescriptor descriptor;
    CmdComputeWalker walker;
};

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

    // Returns the number under which walkers find the kernel.
    u32 EmitComputeState(const ComputeKernel& kernel, const Target& target);
    // What other work does to the GPU's state ends the sharing.
    void Forget() { kernelCount_ = 0; }
    bool WereUsed() const { return frontEndCommand_ != nullptr; }

  private:
    static constexpr u32 MostKernels = 16;

    bool CanShare(const CmdComputeFrontEnd& frontEnd) const;
    void Share(const CmdComputeFrontEnd& frontEnd);
    void StartOver(const CmdComputeFrontEnd& frontEnd, const Target& target);

    // The commands in force. Their memory is only written: their values are kept here.
    CmdComputeFrontEnd frontEnd_;
    CmdComputeFrontEnd* frontEndCommand_ = nullptr;
    CmdKernelDescriptorLoad* loadCommand_ = nullptr;
    KernelDescriptor* kernels_ = nullptr;
    u32 kernelCount_ = 0;
};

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

}  // namespace BRIVO
