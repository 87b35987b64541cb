#pragma once

#include "core/program_memory.h"
#include "gpu/compute_state.h"

namespace siblings {
struct SignatureProgram;
}

namespace BRIVO {

struct Device;

// A compute shader of the driver's own in GPU memory, with the commands that run it. Neither the program nor
// its signature is needed afterwards.
class InternalKernel {
  public:
    // Its descriptor goes into `descriptors`, which is dynamic state and outlives it.
    InternalKernel(Device& device, const siblings::CompiledCsProgram& program,
                   const siblings::SignatureProgram& signature, PooledLinearBuffer& descriptors);

    // The constants of one dispatch: root arguments that are still 0, then what the program has brought.
    CommandSpace ReserveConstants(ChunkArena& memory) const;
    u32 OffsetOf(u32 parameter) const { return parameterOffsets_[parameter]; }

    // Loads the kernel in place of all others, and starts a row of groups whatever the predicate says. The
    // compute pipeline is selected, in `ComputeMode`. With a `postSyncAddress` the walker gets the
    // workarounds of an application's dispatch.
    void EmitDispatch(CommandBuffer& buffer, const HardwareSwitches& switches, const CommandSpace& constants,
                      u32 groups, u64 postSyncAddress = 0) const;

    ProgramMemory::Place code;

  private:
    ComputeKernel commands_;
    u32 descriptorAddress_;
    bool isWide_;  // the row goes along Y
    std::vector<u8> constants_;
    std::vector<u32> parameterOffsets_;
};

// These two stand around such dispatches: pipeline statistics count the application's threads alone.
void EmitSaveComputeInvocations(CommandBuffer& buffer);
void EmitRestoreComputeInvocations(CommandBuffer& buffer);

}  // namespace BRIVO
