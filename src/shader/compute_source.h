#pragma once

#include "shader/program.h"

// What the program of a compute pipeline state is compiled from.

namespace BRIVO {

struct KernelBindings;

// The parts of a compute shader object that its programs depend on.
struct ComputeSource {
    const void* bytecode = nullptr;
    u64 bytecodeHash = 0;
    ShaderHash128 shaderHash{};
    u32 creationFlags = 0;
    const siblings::SignatureProgram* signature = nullptr;  // of the shader's root signature
    u64 signatureIdentity = 0;  // of the same root signature; see RootSignature::Identity
    // What the application's profile has for the shader.
    u32 simdWidth = 0;
    const void* replacementBytecode = nullptr;
    // The shader's program from a pipeline library, or null.
    std::shared_ptr<const Program<siblings::CompiledCsProgram>> fromLibrary;
};

// What a pipeline state adds to its shader's `ComputeSource`.
struct ComputeTarget {
    const siblings::SignatureProgram* signature = nullptr;
    u64 signatureHash = 0;  // of its root signature's description; 0 without one
    u64 signatureIdentity = 0;
    u64 runtimePipeline = 0;  // the runtime's handle
    u32 compileMode = 0;      // not 0 for a quick program that a final one replaces later
    std::span<const siblings::OptionEntry> options{};
    bool isRebuilt = false;  // compiled from the code, even if the shader has a stored program
    // The program from a pipeline library or a cached blob. Preferred to `ComputeSource::fromLibrary`.
    const Program<siblings::CompiledCsProgram>* stored = nullptr;
};

struct ComputeProgramState {
    Program<siblings::CompiledCsProgram> program;
    u32 compileMode = 0;  // 0 when this is the final program already
    // The application has supplied the program in place of the shader's. It cannot be compiled again, and is
    // never stored.
    bool isInjected = false;
    std::shared_ptr<const KernelBindings> bindings;  // null unless the program has its own argument layout
};

}  // namespace BRIVO
