#pragma once

#include "shader/compiler_adapter.h"
#include "shader/kernel_code.h"
#include "shader/program_cache.h"

namespace BRIVO {

// Makes the programs of meta-commands, and keeps them in the runtime's shader cache. A `key` stands for all
// that a kernel's options depend on.
class KernelBuilder {
  public:
    using Result = std::optional<Program<KernelProgram>>;
    using Cached = ProgramCache::Answer<KernelProgram>;

    KernelBuilder(CompilerAdapter& compiler, const ProgramCache& cache)
        : compiler_(compiler), cache_(cache) {}

    // OpenCL C source
    Cached Load(const KernelCode& code, std::span<const u8> key) const;
    Result CompileAndStore(const KernelCode& code, std::span<const u8> key, const std::string& options) const;

    // KZ source or a precompiled kernel, from the cache if it is there. The options say which, and are the
    // key.
    Result BuildKzShader(const KernelCode& code, std::string options) const;

  private:
    u64 HashMlKernelProgramKey(const KernelCode& code, std::span<const u8> key) const;
    Result Store(const KernelCode& code, std::span<const u8> key, Result&& program) const;

    CompilerAdapter& compiler_;
    const ProgramCache& cache_;
};

}  // namespace BRIVO
