#pragma once

#include "core/program_memory.h"
#include "gpu/compute_state.h"

namespace siblings {
struct SignatureProgram;
}

namespace BRIVO {

struct Device;

// One of the driver's own compute shaders in GPU memory, with the commands that run it. Neither the program
// nor its signature is needed after construction.
class InternalKernel {
  public:
    // The kernel's descriptor is stored in `descriptors`, which is dynamic state and must outlive the kernel.
    InternalKernel(Device& device, const siblings::CompiledCsProgram& program,
                   const siblings::SignatureProgram& signature, PooledLinearBuffer& descriptors);

    // Reserves and fills memory for the constants of one dispatch: the root arguments, which are 0 until the
    // caller writes them, then the program's own constants.
    CommandSpace ReserveConstants(ChunkArena& memory) const;
    u32 OffsetOf(u32 parameter) const { return parameterOffsets_[parameter]; }

    // Dispatches a row of `groups` thread groups, regardless of predication. Loads the kernel's descriptor in
    // place of those that were loaded before. The compute pipeline must be selected in `ComputeMode`. If
    // `postSyncAddress` is not 0, emits all GPU workarounds that an application's dispatches get.
    void EmitDispatch(CommandBuffer& buffer, const HardwareSwitches& switches, const CommandSpace& constants,
                      u32 groups, u64 postSyncAddress = 0) const;

    ProgramMemory::Place code;

  private:
    ComputeKernel commands_;
    u32 descriptorAddress_;
    bool swapsGroupCounts_;  // of X and Y
    std::vector<u8> constants_;
    std::vector<u32> parameterOffsets_;
};

// Write these before and after dispatches of internal kernels, so that pipeline statistics count only the
// application's threads.
void EmitSaveComputeInvocations(CommandBuffer& buffer);
void EmitRestoreComputeInvocations(CommandBuffer& buffer);

}  // namespace BRIVO
