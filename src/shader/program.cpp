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
    struct Memory {  // members are destroyed in reverse order: the kernel's memory is released first
        std::shared_ptr<const void> program, kernel;
    };
    auto made = MakeProgram<&ShaderCompilerEntryTable::ReleaseKernelCsProgram>(compiler, [&](auto kernel) {
        compiler.CallCompilerEntry<&ShaderCompilerEntryTable::CreateKernelFromCsProgram>(&source.program,
                                                                                         kernel, signature);
    });
    return {made.record, std::make_shared<Memory>(program.memory, std::move(made.memory))};
}

}  // namespace BRIVO
