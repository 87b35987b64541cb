#pragma once

#include "shader/compiler_adapter.h"
#include "shader/kernel_code.h"
#include "shader/program_cache.h"

namespace BRIVO {

// Makes the programs of meta-commands, and keeps them in the runtime's shader cache. A `key` identifies
// everything that a kernel's options depend on.
class KernelBuilder {
  public:
    using Result = std::optional<Program<KernelProgram>>;

    KernelBuilder(CompilerAdapter& compiler, const ProgramCache& cache)
        : compiler_(compiler), cache_(cache) {}

    // For OpenCL C source. Calls `take` with the cached kernel, which is valid only during the call. Returns
    // false if the cache has no usable kernel.
    bool TakeFromCache(const KernelCode& code, std::span<const u8> key,
                       std::invocable<const KernelProgram&> auto take) const {
        return cache_.VisitProgram<KernelProgram>(NoPipeline, HashMlKernelProgramKey(code, key),
                                                  [&](const KernelProgram& program) {
                                                      if (!CanRun(program)) return false;
                                                      take(program);
                                                      return true;
                                                  });
    }
    Result CompileAndStore(const KernelCode& code, std::span<const u8> key, const std::string& options) const;

    // For KZ source or a precompiled kernel, depending on the options. Compiles it unless the cache has it.
    // The options also serve as its key.
    Result BuildKzShader(const KernelCode& code, std::string options) const;

  private:
    static constexpr u64 NoPipeline = 0;

    static bool CanRun(const KernelProgram& cached);
    u64 HashMlKernelProgramKey(const KernelCode& code, std::span<const u8> key) const;
    Result Store(const KernelCode& code, std::span<const u8> key, Result&& program) const;

    CompilerAdapter& compiler_;
    const ProgramCache& cache_;
};

}  // namespace BRIVO
