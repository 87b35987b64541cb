#include "sim/gpu/kernels.h"

#include "sim/gpu/dispatch_memory.h"
#include "sim/gpu/opencl/kernel_binary.h"
#include "sim/gpu/opencl/run_kernel.h"
#include "sim/modules/compiler_control.h"
#include "sim/shader/interpreter.h"
#include "sim/shader/token_kernel.h"

namespace sim {

void RunKernel(GpuMemory& memory, const Dispatch& dispatch) {
    if (dispatch.state->Find("CmdKernelDescriptorLoad") == nullptr) return;
    const DispatchMemory found(memory, dispatch);
    GpuMemory& instructions = memory.Through(Cache::Instructions);
    const auto mark = instructions.Load<KernelMark>(found.CodeAddress());
    if (mark.magic == KernelMark::Magic && mark.programFlags != ((*dispatch.command)[3] & 63))
        throw GpuFault("The walker at " + Hex(dispatch.command->address) +
                       " does not have the program flags of its kernel.");
    // The code after the compiler's mark begins with a number that identifies its kind.
    const u64 magic = instructions.Load<u64>(found.CodeAddress() + shader::TokenKernel::Offset);
    if (mark.magic != KernelMark::Magic && magic != opencl::KernelBinary::Magic)
        throw GpuFault("The dispatch at " + Hex(dispatch.command->address) +
                       " has no kernel at its start address.");
    switch (magic) {
        case shader::TokenKernel::Magic:
            return shader::RunTokenKernel(found);
        case opencl::KernelBinary::Magic:
            static_assert(offsetof(opencl::KernelBinary, magic) == shader::TokenKernel::Offset);
            return opencl::RunCompiledKernel(found);
        default:
            return;
    }
}

}  // namespace sim
