#pragma once

#include "gpu/commands/bases.h"
#include "gpu/commands/streamer.h"
#include "gpu/pool.h"

namespace siblings {
struct CompilerDeviceContext;
}

namespace BRIVO {

class ShaderCompiler;

// A part of each queue's initial state: what the GPU needs to interrupt its work and to take it up again.
struct PreemptionCommands {
    CmdPipeFlush flush;
    CmdSystemRoutine systemRoutine;
    CmdContextSaveBase contextSaveBase;  // each queue fills in its own address
};
static_assert(sizeof(PreemptionCommands) == 48);

// The routine with which GPU threads save their state when they are preempted, and restore it later. It comes
// from the compiler module; not every GPU needs one.
class SystemRoutine {
  public:
    SystemRoutine(const ShaderCompiler& compiler, GpuPool& kernels, bool isNeeded);

    const PreemptionCommands& Commands() const { return commands_; }

  private:
    // Gives the routine back to the compiler module.
    struct Release {
        const ShaderCompiler* compiler;
        void operator()(siblings::CompilerDeviceContext* routine) const;
    };
    std::unique_ptr<siblings::CompilerDeviceContext, Release> routine_;
    GpuPool::Owned memory_;
    PreemptionCommands commands_{};
};

}  // namespace BRIVO
