#pragma once

#include "core/scratch_memory.h"
#include "ddi/shaders.h"
#include "shader/compute_source.h"
#include "shader/graphics_source.h"

namespace BRIVO {

struct Device;

// 0 without code.
u64 HashShaderCode(const u32* code);

// A shader as the compiler module has prepared it, and a share in the memory that it takes there.
struct ModuleShader {
    u64 name;
    std::shared_ptr<const void> memory;
};
// For graphics stages. `signature` is used instead of the root signature in `arguments`, and may be null.
ModuleShader CreateModuleShader(const ShaderCompiler& compiler, ddi::ShaderKind kind,
                                const siblings::SignatureProgram* signature,
                                const ddi::CreateShaderArguments& arguments);

// The object behind a shader handle. What a shader is made from belongs to the runtime and outlives the
// shader. The root signature outlives it too.
struct Shader {
    const ddi::ShaderKind kind;
};

// Compute shaders are compiled with the pipeline states that use them.
struct ComputeShader : Shader {
    ComputeShader(const Device& device, const ddi::CreateShaderArguments& arguments);

    const ComputeSource source;
    mutable TrackedBufferTable buffers;  // its own scratch memory, if it cannot share that of other shaders
};

// The compiler module prepares graphics shaders in advance. Their programs depend on the other stages and on
// the state objects, so they are compiled with the pipeline state, and a pipeline library has them only as a
// part of one.
struct GraphicsShader : Shader {
    GraphicsShader(Device& device, ddi::ShaderKind kind, const ddi::CreateShaderArguments& arguments);
    // A geometry shader, or only a declaration of stream output.
    GraphicsShader(Device& device, const ddi::CreateStreamOutputShaderArguments& arguments,
                   u32 creationFlags);
    GraphicsShader(const GraphicsShader&) = delete;
    GraphicsShader& operator=(const GraphicsShader&) = delete;

    StageSource source;
    bool isTracked = false;  // see TrackedPixelShaders

  private:
    // The runtime does not keep these for a shader with stream output.
    StreamOutput streamOutput_;
    std::vector<u32> bytecodeCopy_;

    std::shared_ptr<const void> memory_;  // what the compiler module has allocated for the shader
};

}  // namespace BRIVO
