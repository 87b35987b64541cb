#pragma once

#include "core/scratch_memory.h"
#include "ddi/shaders.h"
#include "shader/compute_source.h"
#include "shader/graphics_source.h"

namespace BRIVO {

struct Device;

// 0 without code.
u64 HashShaderCode(const u32* code);

// What the compiler module makes of a shader, and the share in its memory.
struct ModuleShader {
    u64 name;
    std::shared_ptr<const void> memory;
};
// For a graphics stage. `signature` stands in for the root signature of the arguments, and may be null.
ModuleShader CreateModuleShader(const ShaderCompiler& compiler, ddi::ShaderKind kind,
                                const siblings::SignatureProgram* signature,
                                const ddi::CreateShaderArguments& arguments);

// The object behind a shader handle. What it is made from belongs to the runtime and outlives it; so does the
// root signature.
struct Shader {
    const ddi::ShaderKind kind;
};

// Compute shaders are compiled with the pipeline states that use them.
struct ComputeShader : Shader {
    ComputeShader(const Device& device, const ddi::CreateShaderArguments& arguments);

    const ComputeSource source;
    mutable TrackedBufferTable buffers;  // where it cannot share its scratch memory with other shaders
};

// The compiler module looks at the others beforehand. Their programs depend on the other stages and on the
// state objects, so they are made with the pipeline state, and only through that one do they come out of a
// library.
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

    std::shared_ptr<const void> memory_;  // what the module holds for it
};

}  // namespace BRIVO
