#pragma once

#include <deque>
#include <optional>

#include "sim/modules/shader_traits.h"
#include "sim/pipelines.h"

namespace sim {

// The states that an application starts from: nothing is blended, back faces are culled, the nearer pixel
// wins.
ddi::BlendDescription DefaultBlend();
ddi::RasterizerDescription DefaultRasterizer();
ddi::DepthStencilDescription DefaultDepthStencil();

struct StreamOutput {
    std::vector<ddi::StreamOutputEntry> entries;
    std::vector<u32> strides;
    u32 rasterizedStream = 0;
};

// By default, a vertex and a pixel shader that draw triangles into one render target. Set what differs, and
// remove a part with std::nullopt.
struct GraphicsDescription {
    std::optional<ShaderTraits> vertex = ShaderTraits{1};
    std::optional<ShaderTraits> hull;
    std::optional<ShaderTraits> domain;
    std::optional<ShaderTraits> geometry;
    std::optional<ShaderTraits> pixel = ShaderTraits{2};
    std::optional<ShaderTraits> amplification;
    std::optional<ShaderTraits> mesh;
    std::optional<StreamOutput> streamOutput;  // with or without a geometry shader
    std::optional<std::vector<ddi::InputElement>> elements;
    std::optional<ddi::BlendDescription> blend = DefaultBlend();
    std::optional<ddi::RasterizerDescription> rasterizer = DefaultRasterizer();
    std::optional<ddi::DepthStencilDescription> depthStencil = DefaultDepthStencil();
    u32 stripCutValue = ddi::StripCut::None;
    u32 topologyType = 3;
    std::vector<ddi::Format> targets = {ddi::Format::R8G8B8A8_UNORM};
    ddi::Format depthStencilFormat = ddi::Format::Unknown;
    ddi::SampleDescription samples = {1, 0};
    u32 sampleMask = 0xFFFFFFFF;
    std::vector<ddi::ViewInstancing::Location> views;
    u32 viewFlags = 0;
};

// The shaders and state objects of a graphics pipeline, which the runtime creates before the pipeline state.
class GraphicsParts {
  public:
    GraphicsParts(const Device& device, const RootSignature& signature,
                  const GraphicsDescription& description);
    ~GraphicsParts();
    GraphicsParts(const GraphicsParts&) = delete;
    GraphicsParts& operator=(const GraphicsParts&) = delete;

    // Describes the pipeline state, with the handles of its parts.
    const ddi::PipelineStateDescription& Description() const { return description_; }

  private:
    struct Part {
        PrivateMemory memory;
        slot::DestroySlot destroy;
        std::vector<u32> code;
    };
    BRIVO::HandleRecord* AddShader(slot::CreateShaderSlot create, const std::optional<ShaderTraits>& traits);
    BRIVO::HandleRecord* AddStreamOutput(const StreamOutput& output,
                                         const std::optional<ShaderTraits>& traits);
    template <class Creation, class Arguments>
    BRIVO::HandleRecord* AddState(slot::PrivateSizeSlot size, Creation create, slot::DestroySlot destroy,
                                  const Arguments& description);

    const Device& device_;
    std::deque<Part> parts_;
    std::vector<ddi::ViewInstancing::Location> views_;
    ddi::PipelineStateDescription description_{};
};

// A graphics pipeline state with parts of its own:
//   sim::GraphicsPipeline pipeline(device, signature, {.pixel = {{.name = 7}}, .samples = {4, 0}});
// If a part cannot be created, the driver reports an error for the device and refuses the pipeline state.
class GraphicsPipeline : private GraphicsParts, public PipelineState {
  public:
    GraphicsPipeline(const Device& device, const RootSignature& signature,
                     const GraphicsDescription& description = {})
        : GraphicsParts(device, signature, description), PipelineState(device, Description()) {}
};

// The code of a shader with these traits, and the hash of this code, which the shader's kernels contain.
std::vector<u32> CodeOf(const ShaderTraits& traits);
u64 CodeHashOf(const ShaderTraits& traits);

}  // namespace sim
