#include "shader/kernel_layout.h"

#include "gpu/commands/compute.h"
#include "shader/program_checks.h"

namespace BRIVO {

using siblings::CompiledCsProgram;

namespace {

constexpr Field ArgumentRegisters = KernelDescriptor::SharedConstantsLength;

}  // namespace

u32 ArgumentBytesOf(const CompiledCsProgram& program) {
    return ArgumentRegisters.Decode(program.interfaceDescriptor[ArgumentRegisters.dword]) * RegisterBytes;
}

void SetArgumentBytes(CompiledCsProgram& program, u64 bytes) {
    if (bytes / RegisterBytes > ArgumentRegisters.Decode(~0u)) throw Exception(E_INVALIDARG);
    program.constantBytes += static_cast<u32>(bytes) - ArgumentBytesOf(program);
    const u32 word = program.interfaceDescriptor[ArgumentRegisters.dword];
    program.interfaceDescriptor[ArgumentRegisters.dword] =
        ArgumentRegisters.Replace(word, static_cast<u32>(bytes / RegisterBytes));
}

bool CanBeDispatched(const CompiledCsProgram& program) {
    const u64 payloadBytes = program.defaultConstants.data != nullptr ? program.defaultConstants.count : 0;
    return IsUsable(program) && program.kernels[0].data != nullptr &&
           ArgumentBytesOf(program) <= program.constantBytes &&
           program.constantBytes - ArgumentBytesOf(program) <= payloadBytes;
}

bool CanBeDispatched(const KernelProgram& program) {
    return CanBeDispatched(program.kernel.program) &&
           (program.signature.parameterOffsets != nullptr || program.signature.parameterOffsetBytes == 0);
}

}  // namespace BRIVO
