#include "pipeline/injected_stages.h"

#include "pipeline/root_signature.h"
#include "pipeline/shader.h"
#include "resources/extension_request.h"
#include "shader/dxbc_container.h"
#include "shader/graphics_programs.h"

namespace BRIVO {

namespace {

// The stages whose shaders a request can replace, in the order of its containers.
constexpr struct {
    Stage stage;
    ddi::ShaderKind kind;
    const StageSource* GraphicsCompileArgs::* source;
} InjectableStages[] = {
    {Stage::Vertex, ddi::ShaderKind::Vertex, &GraphicsCompileArgs::vertex},
    {Stage::Pixel, ddi::ShaderKind::Pixel, &GraphicsCompileArgs::pixel},
    {Stage::Domain, ddi::ShaderKind::Domain, &GraphicsCompileArgs::domain},
    {Stage::Hull, ddi::ShaderKind::Hull, &GraphicsCompileArgs::hull},
    {Stage::Geometry, ddi::ShaderKind::Geometry, &GraphicsCompileArgs::geometry},
};

struct StagesRequest {
    u8 elements[24];  // see ReadExtensionElements
    struct {
        u64 offset;  // from the start of this record; 0 means absent
        u64 size;
    } containers[std::size(InjectableStages)];
};

}  // namespace

InjectedStages::InjectedStages(const ShaderCompiler& compiler, const RootSignature* signature,
                               const ExtensionRequest& request) {
    const auto body = request.Read<StagesRequest>(ExtensionRequest::PayloadOffset);
    for (std::size_t i = 0; i < std::size(InjectableStages); ++i) {
        const auto [offset, size] = body.containers[i];
        if (offset == 0 || size == 0) continue;
        std::vector<u32> tokens = ReadDxbcShaderChunk(request.Payload(offset, size));
        ModuleShader shader = CreateModuleShader(compiler, InjectableStages[i].kind,
                                                 signature != nullptr ? &signature->Layout() : nullptr,
                                                 {{.code = tokens.data()}, {}});
        stages_[i] = {std::move(tokens), shader.name, std::move(shader.memory)};
    }
}

// Only the code of a shader is replaced. The rest of the pipeline's own shader object still applies, for
// example its stream output.
void InjectedStages::ApplyInjectedStages(GraphicsCompileArgs& source) {
    for (std::size_t i = 0; i < std::size(InjectableStages); ++i) {
        if (!stages_[i]) continue;
        Injected& injected = *stages_[i];
        const StageSource*& stage = source.*InjectableStages[i].source;
        if (stage != nullptr) injected.source = *stage;
        injected.source.moduleShader = injected.moduleShader;
        injected.source.bytecodeHash = HashShaderCode(injected.tokens.data());
        stage = &injected.source;
        source.injectedStages |= StageBit(InjectableStages[i].stage);
    }
}

}  // namespace BRIVO
