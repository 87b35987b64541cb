#include "sim/graphics_pipeline.h"

#include "sim/slots.h"

namespace sim {

using BRIVO::HandleRecord;

ddi::BlendDescription DefaultBlend() {
    using ddi::Blend;
    constexpr u32 Add = ddi::BlendOperation::Add, NoLogicOperation = 4;
    ddi::BlendDescription description{};
    std::ranges::fill(description.targets,
                      ddi::TargetBlendDescription{0, 0, Blend::One, Blend::Zero, Add, Blend::One, Blend::Zero,
                                                  Add, NoLogicOperation, ddi::ColorChannel::All});
    return description;
}

ddi::RasterizerDescription DefaultRasterizer() {
    return {.fillMode = ddi::FillMode::Solid, .cullMode = ddi::CullMode::Back, .depthClip = 1, .scissor = 1};
}

ddi::DepthStencilDescription DefaultDepthStencil() {
    constexpr u32 Keep = ddi::StencilOperation::Keep;
    constexpr ddi::StencilFaceDescription Face{Keep, Keep, Keep, ddi::Comparison::Always};
    return {1,   ddi::DepthStencilDescription::WriteAll, ddi::Comparison::Less, 0, 1, 1, 0xFF, 0xFF, Face,
            Face};
}

std::vector<u32> CodeOf(const ShaderTraits& traits) {
    constexpr u32 HeadWords = 2, Words = HeadWords + sizeof traits / sizeof(u32);
    std::vector<u32> code(Words);
    code[0] = 0x00050051, code[1] = Words;
    std::memcpy(&code[HeadWords], &traits, sizeof traits);
    return code;
}

u64 CodeHashOf(const ShaderTraits& traits) {
    const std::vector<u32> code = CodeOf(traits);
    return CityHash64(code.data(), code.size() * sizeof(u32));
}

namespace {

// Return the fixed-function states in the form that they have in the device's interface.
ddi::BlendDescription Fit(const Device& device, const ddi::BlendDescription& blend) {
    return device.Version().Interface() > ddi::Interface2 ? blend : EndingAt(328, blend);
}
ddi::RasterizerDescription Fit(const Device& device, const ddi::RasterizerDescription& rasterizer) {
    return device.Version().Interface() > ddi::Interface2 ? rasterizer : EndingAt(48, rasterizer);
}
ddi::DepthStencilDescription Fit(const Device& device, const ddi::DepthStencilDescription& tests) {
    const u32 interface = device.Version().Interface();
    return interface > ddi::Interface10 ? tests : EndingAt(interface > ddi::Interface2 ? 80 : 60, tests);
}

}  // namespace

GraphicsParts::GraphicsParts(const Device& device, const RootSignature& signature,
                             const GraphicsDescription& given)
    : device_(device), views_(given.views) {
    ddi::PipelineStateDescription& made = description_;
    made.rootSignature = signature.Handle();
    made.vertexShader = AddShader(slot::CreateVertexShader, given.vertex);
    made.hullShader = AddShader(slot::CreateHullShader, given.hull);
    made.domainShader = AddShader(slot::CreateDomainShader, given.domain);
    made.geometryShader = given.streamOutput ? AddStreamOutput(*given.streamOutput, given.geometry)
                                             : AddShader(slot::CreateGeometryShader, given.geometry);
    made.pixelShader = AddShader(slot::CreatePixelShader, given.pixel);
    made.amplificationShader = AddShader(slot::CreateAmplificationShader, given.amplification);
    made.meshShader = AddShader(slot::CreateMeshShader, given.mesh);
    if (given.elements) {
        made.elementLayout = AddState(slot::CalcPrivateElementLayoutSize, slot::CreateElementLayout,
                                      slot::DestroyElementLayout,
                                      ddi::CreateElementLayoutArguments{
                                          given.elements->data(), static_cast<u32>(given.elements->size())});
    }
    if (given.blend) {
        made.blendState = AddState(slot::CalcPrivateBlendStateSize, slot::CreateBlendState,
                                   slot::DestroyBlendState, Fit(device, *given.blend));
    }
    if (given.rasterizer) {
        made.rasterizerState = AddState(slot::CalcPrivateRasterizerStateSize, slot::CreateRasterizerState,
                                        slot::DestroyRasterizerState, Fit(device, *given.rasterizer));
    }
    if (given.depthStencil) {
        made.depthStencilState =
            AddState(slot::CalcPrivateDepthStencilStateSize, slot::CreateDepthStencilState,
                     slot::DestroyDepthStencilState, Fit(device, *given.depthStencil));
    }
    made.stripCutValue = given.stripCutValue;
    made.topologyType = given.topologyType;
    made.targetCount = static_cast<u32>(given.targets.size());
    std::copy_n(given.targets.begin(), std::min(made.targetCount, ddi::MaxRenderTargets), made.targetFormats);
    made.depthStencilFormat = given.depthStencilFormat;
    made.samples = given.samples;
    made.sampleMask = given.sampleMask;
    made.viewInstancing = {static_cast<u32>(views_.size()), views_.data(), given.viewFlags};
}

GraphicsParts::~GraphicsParts() {
    for (const Part& part : parts_) device_.Call(part.destroy, part.memory.Handle());
}

HandleRecord* GraphicsParts::AddShader(slot::CreateShaderSlot create,
                                       const std::optional<ShaderTraits>& traits) {
    if (!traits) return nullptr;
    std::vector<u32> code = CodeOf(*traits);
    PrivateMemory memory(ShaderSize(device_, create, code.data()));
    const Part& part = parts_.emplace_back(std::move(memory), slot::DestroyShader, std::move(code));
    const ddi::CreateShaderArguments arguments{
        {.rootSignature = description_.rootSignature, .code = part.code.data()}, {}};
    CreateShader(device_, create, arguments, part.memory.Handle());
    return part.memory.Handle();
}

// The arguments are temporary copies: for this kind of shader, the runtime keeps neither the code nor the
// declarations.
HandleRecord* GraphicsParts::AddStreamOutput(const StreamOutput& given,
                                             const std::optional<ShaderTraits>& traits) {
    const StreamOutput output = given;
    const std::vector<u32> code = traits ? CodeOf(*traits) : std::vector<u32>();
    const ddi::CreateStreamOutputShaderArguments arguments{
        {{.rootSignature = description_.rootSignature,
          .code = traits ? code.data() : nullptr,
          .signatures = NewSignatures()},
         {}},
        {output.entries.data(), static_cast<u32>(output.entries.size()), output.strides.data(),
         static_cast<u32>(output.strides.size()), output.rasterizedStream}};
    return AddState(slot::CalcPrivateGeometryShaderWithStreamOutputSize,
                    slot::CreateGeometryShaderWithStreamOutput, slot::DestroyShader, arguments);
}

template <class Creation, class Arguments>
HandleRecord* GraphicsParts::AddState(slot::PrivateSizeSlot size, Creation create, slot::DestroySlot destroy,
                                      const Arguments& description) {
    const Part& part = parts_.emplace_back(PrivateMemory(device_.Call(size, &description)), destroy);
    device_.Call(create, &description, part.memory.Handle());
    return part.memory.Handle();
}

}  // namespace sim
