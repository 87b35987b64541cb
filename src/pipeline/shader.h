#pragma once

#include "core/scratch_memory.h"
#include "ddi/shaders.h"
#include "shader/compute_source.h"
#include "shader/graphics_source.h"

namespace BRIVO {

struct Device;

// Returns 0 if `code` is null.
u64 HashShaderCode(const u32* code);

// A shader that the compiler module has prepared: its name there, and shared ownership of its memory.
struct ModuleShader {
    u64 name;
    std::shared_ptr<const void> memory;
};
// For graphics stages. `signature` is used instead of the root signature in `arguments`, and may be null.
ModuleShader CreateModuleShader(const ShaderCompiler& compiler, ddi::ShaderKind kind,
                                const siblings::SignatureProgram* signature,
                                const ddi::CreateShaderArguments& arguments);

// The object behind a shader handle. The runtime keeps the code and the root signature for as long as the
// shader exists, except for the code of a shader with stream output.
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
// the state objects, so they are compiled with the pipeline state. A pipeline library stores them only as
// part of a pipeline state.
struct GraphicsShader : Shader {
    GraphicsShader(Device& device, ddi::ShaderKind kind, const ddi::CreateShaderArguments& arguments);
    // For a geometry shader with stream output, or for stream output alone.
    GraphicsShader(Device& device, const ddi::CreateStreamOutputShaderArguments& arguments,
                   u32 creationFlags);
    GraphicsShader(const GraphicsShader&) = delete;
    GraphicsShader& operator=(const GraphicsShader&) = delete;

    StageSource source;
    bool isTracked = false;  // see TrackedPixelShaders

  private:
    // Only for a shader with stream output: copies of what the runtime does not keep.
    StreamOutput streamOutput_;
    std::vector<u32> bytecodeCopy_;

    std::shared_ptr<const void> memory_;  // what the compiler module has allocated for the shader
};

}  // namespace BRIVO
