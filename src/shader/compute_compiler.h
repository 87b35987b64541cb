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

    // Returns the final program if there is one already, else one in the compile mode of `target`. Reuses
    // programs that are in use or in the runtime's cache, except for those of `NoCacheShaderSet`.
    ComputeProgramState CompileComputeShader(const ComputeSource& source, const ComputeTarget& target);

    // Lays out a program for the root signature of `target`. Does not cache the result.
    Program<siblings::CompiledCsProgram> Place(const Program<siblings::CompiledCsProgram>& program,
                                               const ComputeTarget& target) const;

    // Returns the program of one of the driver's own shaders, compiled with the data of `patches` built in.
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
    // Called when the program comes from a cache. Compiles the replacement shader, if there is one, only to
    // check it: if the module refuses it, the creation must fail as it would without the cache.
    void TryReplacement(const ComputeSource& source, const ComputeTarget& target, u32 compileMode) const {
        if (source.replacementBytecode != nullptr) CompileSource(source, target, compileMode);
    }

    const ShaderCompiler& compiler_;
    const ProgramCache& cache_;
    const CompileSettings settings_;
    LivePrograms<siblings::CompiledCsProgram> compiled_;
};

}  // namespace BRIVO
