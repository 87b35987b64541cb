#pragma once

#include "shader/compiler_adapter.h"
#include "shader/kernel_bindings.h"
#include "shader/program.h"

// Kernels that an application brings for a compute pipeline state, in place of its shader. They are never
// cached.

namespace BRIVO {

enum class InjectedKernelKind : u32 {
    Container = 0,
    CrossCompiledKz = 1,
    Kz = 2,
    OpenClSource = 3,
    OtherContainer = 5,
    OpenClBinary = 6,
};

struct KernelSourceDesc {
    InjectedKernelKind kind;
    std::span<const u8> code;
    std::string options;
};

// The next two functions get `bindings` with the root arguments, and fill in the rest. They throw
// E_OUTOFMEMORY if the code yields no kernel, and E_INVALIDARG for a malformed option or more arguments than
// the kernel can take.
Program<siblings::CompiledCsProgram> CompileOpenClKernel(CompilerAdapter& compiler,
                                                         const KernelSourceDesc& source,
                                                         KernelBindings& bindings);
Program<siblings::CompiledCsProgram> CompileKzKernel(CompilerAdapter& compiler,
                                                     const KernelSourceDesc& source, KernelBindings& bindings,
                                                     u32 threadLimit);

// Compiles the shader in a container like any other. Of the options, only those for the SIMD width, the
// register count and the order of threads reach the compiler.
Program<siblings::CompiledCsProgram> CompileInjectedKernelContainer(
    const ShaderCompiler& compiler, const siblings::SignatureProgram* signature,
    const KernelSourceDesc& source);

}  // namespace BRIVO
