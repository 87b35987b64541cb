#pragma once

#include "shader/compiled_shaders.h"

namespace BRIVO {

// A compute shader object, as far as its programs depend on it.
struct ComputeSource {
    const void* code = nullptr;
    u64 codeHash = 0;
    ShaderHash128 hash{};
    u32 creationWord = 0;
    const siblings::SignatureProgram* signature = nullptr;  // of the root signature that it was created with
    // What the application's profile has for the shader.
    u32 simdWidth = 0;
    const void* replacement = nullptr;
    // The program that a pipeline library or a stored pipeline state has for it.
    std::optional<Program<siblings::CompiledCsProgram>> stored;
};

// What a pipeline state adds.
struct ComputeTarget {
    const siblings::SignatureProgram* signature = nullptr;
    u64 signatureHash = 0;    // of its root signature's description; 0 without one
    u64 runtimePipeline = 0;  // the runtime's handle
    u32 compileMode = 0;      // not 0 for a quick program that a final one replaces later
    std::span<const siblings::OptionEntry> options{};
};

struct ComputeProgram {
    Program<siblings::CompiledCsProgram> program;
    u32 compileMode = 0;  // 0 when this is the final program already
};

// Finds and makes the programs of a device's compute pipeline states.
class ComputeCompiler {
  public:
    struct Settings {
        i64 moduleStamps[2];      // of the front end's and the compiler's file: new modules make new programs
        bool widensKnownShaders;  // a switch of the application's profile
        u64 instrumentationContext;  // 0 without a tool
    };
    ComputeCompiler(const ShaderCompiler& compiler, const ProgramCache& cache, CompiledShaders& shaders,
                    const Settings& settings)
        : compiler_(compiler),
          cache_(cache),
          programs_(shaders.Of<siblings::CompiledCsProgram>()),
          settings_(settings) {}

    // The final program when there is one, else one of the wanted mode. Equal programs are compiled once.
    ComputeProgram CompileComputeShader(const ComputeSource& source, const ComputeTarget& target) const;

    // Lays a program from anywhere else out for its pipeline state. Caches never see it.
    Program<siblings::CompiledCsProgram> Place(const Program<siblings::CompiledCsProgram>& program,
                                               const ComputeTarget& target) const;

  private:
    u64 HashComputeProgramKey(const ComputeSource& source, const ComputeTarget& target,
                              u32 compileMode) const;
    Program<siblings::CompiledCsProgram> CompileSource(const ComputeSource& source,
                                                       const ComputeTarget& target, u32 compileMode) const;

    const ShaderCompiler& compiler_;
    const ProgramCache& cache_;
    CompiledShaderMap<siblings::CompiledCsProgram>& programs_;
    const Settings settings_;
};

}  // namespace BRIVO
