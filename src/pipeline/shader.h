#pragma once

#include "ddi/shaders.h"
#include "shader/compute_compiler.h"

namespace BRIVO {

struct Device;

// The object behind a shader handle. What it is made from belongs to the runtime and outlives it; so does the
// root signature.
struct Shader {
    const ddi::ShaderKind kind;
};

// Compute shaders are compiled with the pipeline states that use them.
struct ComputeShader : Shader {
    ComputeShader(const Device& device, const ddi::CreateShaderArguments& arguments);

    const ComputeSource source;
};

// The compiler module looks at the others beforehand; their programs too are made with the pipeline state.
struct GraphicsShader : Shader {
    GraphicsShader(Device& device, ddi::ShaderKind kind, const ddi::CreateShaderArguments& arguments);

    u64 codeHash;
    const ShaderHash128 hash;
    bool isTracked = false;  // see TrackedPixelShaders

    u64 moduleShader;  // the module's name for it

  private:
    std::shared_ptr<const void> memory_;  // what the module holds for it
};

}  // namespace BRIVO
