#pragma once

#include "shader/compile_settings.h"
#include "shader/compute_source.h"
#include "shader/live_programs.h"
#include "shader/program_cache.h"

namespace BRIVO {

// Finds and makes the programs of a device's compute pipeline states.
class ComputeCompiler {
  public:
    ComputeCompiler(const ShaderCompiler& compiler, const ProgramCache& cache,
                    const CompileSettings& settings)
        : compiler_(compiler), cache_(cache), settings_(settings) {}

    // The final program when there is one, else one of the wanted mode. A program that is still in use,
    // or in the runtime's cache, is not compiled again.
    ComputeProgramState CompileComputeShader(const ComputeSource& source, const ComputeTarget& target);

    // Lays a program from anywhere else out for its pipeline state. Caches never see it.
    Program<siblings::CompiledCsProgram> Place(const Program<siblings::CompiledCsProgram>& program,
                                               const ComputeTarget& target) const;

    // A shader of the driver's own, with the patches built in.
    Program<siblings::CompiledCsProgram> CompileInternalKernel(
        std::span<const u32> code, const siblings::SignatureProgram& signature,
        const siblings::InternalKernelPatches& patches) const;

  private:
    u64 HashInternalKernelKey(std::span<const u32> code, const siblings::SignatureProgram& signature,
                              const siblings::InternalKernelPatches& patches) const;
    u64 HashComputeProgramKey(const ComputeSource& source, const ComputeTarget& target,
                              u32 compileMode) const;
    Program<siblings::CompiledCsProgram> CompileSource(const ComputeSource& source,
                                                       const ComputeTarget& target, u32 compileMode) const;
    // The cache's program is the one that runs. A replacement that the module refuses fails the creation all
    // the same, as it does with a cold cache.
    void TryReplacement(const ComputeSource& source, const ComputeTarget& target, u32 compileMode) const {
        if (source.replacementBytecode != nullptr) CompileSource(source, target, compileMode);
    }

    const ShaderCompiler& compiler_;
    const ProgramCache& cache_;
    const CompileSettings settings_;
    LivePrograms<siblings::CompiledCsProgram> compiled_;
};

}  // namespace BRIVO
