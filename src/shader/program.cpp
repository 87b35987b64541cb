#include "shader/program.h"

namespace BRIVO {

using namespace siblings;

Program<KernelBinaryRecord> BuildKernelBinaryRecord(const ShaderCompiler& compiler,
                                                    const SignatureProgram* signature,
                                                    const Program<CompiledCsProgram>& program,
                                                    u64 instrumentationContext) {
    const KernelBinaryRecord source{.program = program.record,
                                    .instrumentationContext = instrumentationContext};
    if (program.record.head.moduleProgram == 0) return {source, program.memory};
    return MakeProgram<&ShaderCompilerEntryTable::ReleaseKernelCsProgram>(compiler, [&](auto kernel) {
        compiler.CallCompilerEntry<&ShaderCompilerEntryTable::CreateKernelFromCsProgram>(&source.program,
                                                                                         kernel, signature);
    });
}

}  // namespace BRIVO
