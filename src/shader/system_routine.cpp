#include "shader/system_routine.h"

#include <algorithm>

#include "shader/shader_compiler.h"

namespace BRIVO {

void SystemRoutine::Release::operator()(siblings::CompilerDeviceContext* routine) const {
    // A failure cannot be reported any more.
    static_cast<void>(Guard(
        [&] { compiler->CallCompilerEntry<&ShaderCompilerEntryTable::DestroyDeviceContext>(&routine); }));
}

SystemRoutine::SystemRoutine(const ShaderCompiler& compiler, GpuPool& kernels, bool isNeeded)
    : routine_(nullptr, Release{&compiler}), memory_(nullptr, {&kernels}) {
    if (!isNeeded) return;
    constexpr u32 Kind = 2;
    constexpr u64 MinSize = 12288;
    constexpr u64 Prefetched = 512;  // the GPU reads ahead, past the end

    siblings::CompilerDeviceContext* routine = nullptr;
    compiler.CallCompilerEntry<&ShaderCompilerEntryTable::CreateDeviceContext>(Kind, &routine);
    routine_.reset(Require(routine));
    memory_ = kernels.TakeOwned(std::max(MinSize, u64{routine->size} + Prefetched));
    std::memcpy(memory_->cpuAddress, routine->data, routine->size);

    commands_.flush.flags = CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush;
    commands_.systemRoutine.Put(CmdSystemRoutine::Code, memory_->gpuAddress);
}

}  // namespace BRIVO
