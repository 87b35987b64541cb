#include "shader/program.h"

namespace BRIVO {

Program<siblings::KernelBinaryRecord> BuildKernelBinaryRecord(
    const ShaderCompiler& compiler, const siblings::SignatureProgram* signature,
    const Program<siblings::CompiledCsProgram>& program) {
    if (program.record.head.moduleProgram == 0) return {{program.record}, program.memory};
    return MakeProgram<&CompilerEntries::ReleaseKernelCsProgram>(compiler, [&](auto kernel) {
        compiler.Call<&CompilerEntries::CreateKernelFromCsProgram>(&program.record, kernel, signature);
    });
}

}  // namespace BRIVO
