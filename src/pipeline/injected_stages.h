#pragma once

#include <memory>
#include <optional>

#include "gpu/commands/graphics.h"
#include "shader/graphics_source.h"

namespace BRIVO {

class ExtensionRequest;
class RootSignature;
class ShaderCompiler;

// The shaders in an application's request that replace those of one graphics pipeline state. May be empty.
// Must exist until the programs of the pipeline state are compiled.
class InjectedStages {
  public:
    // Throws E_INVALIDARG for a container that is incomplete or has no shader. `signature` may be null.
    InjectedStages(const ShaderCompiler& compiler, const RootSignature* signature,
                   const ExtensionRequest& request);

    // Replaces the pipeline's own shaders in `source`, which then points into this object.
    void ApplyInjectedStages(GraphicsCompileArgs& source);

  private:
    struct Injected {
        std::vector<u32> tokens;
        u64 moduleShader;
        std::shared_ptr<const void> memory;  // what the compiler module has allocated for the shader
        StageSource source;
    };
    std::array<std::optional<Injected>, std::size(Stages)> stages_;  // in the order of the request
};

}  // namespace BRIVO
