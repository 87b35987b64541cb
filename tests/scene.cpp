#include "tests/scene.h"

#include "sim/slots.h"

namespace sim {

namespace {

using ddi::Format;
using ddi::RootParameter;

constexpr ddi::DescriptorRange Range{ddi::DescriptorRangeType::ConstantBuffers, 4, 2, 0, 0, 0};
constexpr u32 ForPixelShaders = 5;
constexpr RootParameter Parameters[] = {
    {.type = RootParameter::Constants, .use = {0, 0, 4}, .visibility = 0},
    {.type = RootParameter::DescriptorTable, .table = {1, &Range}, .visibility = ForPixelShaders},
    {.type = RootParameter::ConstantBufferView, .use = {1, 0, 0}, .visibility = 0},
};
constexpr ddi::RootSignatureDescription Signature{std::size(Parameters), Parameters, 0, nullptr, 0};

constexpr u32 DataBytes = 0x10000;
constexpr Format TargetFormat = Format::R8G8B8A8_UNORM, DepthFormat = Format::D24_UNORM_S8_UINT;
constexpr ddi::ClearValue TargetClear{TargetFormat, {0, 0, 0, 1}}, DepthClear{DepthFormat, {0.5f}};
constexpr ddi::InputElement Position{.slot = 0, .format = Format::R32G32B32_FLOAT};

ddi::ResourceDescription DescribeTarget(u32 divisor) {
    return DescribeTexture(TargetFormat, Scene::Width / divisor, Scene::Height / divisor,
                           ddi::ResourceFlags::RenderTarget);
}

template <class T>
T ConstantsOf(const Draw& draw, DrawInputs::Stage stage, u32 buffer) {
    const std::vector<u8>& bytes = draw.inputs->stages[stage].constants[buffer];
    if (bytes.size() != sizeof(T))
        throw std::out_of_range("The stage has " + std::to_string(bytes.size()) + " bytes.");
    return base::Load<T>(bytes.data());
}

}  // namespace

Scene::Scene(const Application& app)
    : data(app.runtime, DataBytes),
      vertices{data.Address(), 1200, 12},
      indices{data.Address() + 2048, 600, Format::R16_UINT},
      signature(app.device, Signature),
      pipeline(app.device, signature, Description()),
      targets{{app.device, DescribeTarget(1), GpuMemory, &TargetClear},
              {app.device, DescribeTarget(2), GpuMemory, &TargetClear}},
      depth(app.device, DescribeTexture(DepthFormat, Width, Height, ddi::ResourceFlags::DepthStencil),
            GpuMemory, &DepthClear),
      views(app.device, ddi::DescriptorHeapType::Views, 16),
      targetViews(app.device, ddi::DescriptorHeapType::RenderTargets, 2),
      depthViews(app.device, ddi::DescriptorHeapType::DepthStencils, 1) {
    for (u32 offset = 0; offset < DataBytes; offset += sizeof(u32)) data.At<u32>(offset) = offset;
    for (u32 i = 0; i < std::size(targets); ++i) {
        const ddi::RenderTargetViewDescription view{.resource = targets[i].Handle(),
                                                    .format = TargetFormat,
                                                    .dimension = ddi::ViewDimension::Texture2D,
                                                    .texture = {0, 0, 1, 0}};
        app.device.Call(slot::CreateRenderTargetView, &view, TargetView(i));
    }
    const ddi::DepthStencilViewDescription view{
        depth.Handle(), DepthFormat, ddi::ViewDimension::Texture2D, 0, 0, 0, 1};
    app.device.Call(slot::CreateDepthStencilView, &view, DepthView());
}

GraphicsDescription Scene::Description() {
    return {
        .vertex = {{.name = 1, .inputs = 1}}, .elements = {{Position}}, .depthStencilFormat = DepthFormat};
}

u64 Scene::TargetView(u32 number) const {
    constexpr u32 DescriptorBytes = 82;
    return targetViews.CpuStart() + number * DescriptorBytes;
}

u32 Scene::TableValue(u64 firstDescriptor) {
    return static_cast<u32>(firstDescriptor) << 6;
}

void Scene::Bind(const CommandList& list) const {
    constexpr ddi::Viewport Whole{0, 0, Width, Height, 0, 1};
    constexpr ddi::Rect Scissor{0, 0, Width, Height};
    BRIVO::HandleRecord* const heap = views.Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
    list.Call(slot::SetGraphicsRootSignature, signature.Handle());
    list.Call(slot::SetPipelineState, pipeline.Handle());
    BindTargets(list, {0}, true);
    list.Call(slot::RsSetViewports, 1, &Whole);
    list.Call(slot::RsSetScissorRects, 1, &Scissor);
    list.Call(slot::IaSetTopology, ddi::PrimitiveTopology::TriangleList);
    const ddi::VertexBufferView buffers[] = {vertices, vertices, vertices};
    list.Call(slot::IaSetVertexBuffers, 0, std::size(buffers), buffers);
    list.Call(slot::IaSetIndexBuffer, &indices);
}

void Scene::BindTargets(const CommandList& list, std::initializer_list<u32> numbers, bool withDepth) const {
    std::vector<u64> handles;
    for (const u32 number : numbers) handles.push_back(TargetView(number));
    const u64 depthHandle = DepthView();
    list.Call(slot::OmSetRenderTargets, static_cast<u32>(handles.size()), handles.data(), false,
              withDepth ? &depthHandle : nullptr);
}

std::vector<GraphicsDescription> VariedPipelines() {
    std::vector<GraphicsDescription> all;
    const auto add = [&]() -> GraphicsDescription& { return all.emplace_back(Scene::Description()); };
    constexpr ShaderTraits::RootBuffer View{offsetof(SceneArguments, constantView), 64, 2};
    constexpr ddi::InputElement PerVertex{2, 4, Format::R32_FLOAT, 0, 0, 1};
    constexpr ddi::InputElement PerInstance{1, 0, Format::R32_UINT, ddi::InputElement::PerInstance, 3, 1};
    constexpr u32 AccessesViews = 4;
    const auto tessellate = [](GraphicsDescription& description, u32 throughTable) {
        description.hull = {{.name = 3, .readsDriverConstants = 1, .readsThroughBindingTable = throughTable}};
        description.domain = {{.name = 4, .widths = 12}};
    };

    add();
    add().pixel = std::nullopt;
    add().samples = {4, 1};  // all samples lie at the pixel's center
    tessellate(add(), false);

    GraphicsDescription& blended = add();
    blended.blend->targets[0].blendEnable = 1;
    blended.blend->targets[0].destination = ddi::Blend::One;
    blended.rasterizer->cullMode = ddi::CullMode::None;
    blended.elements->push_back(PerVertex);
    blended.vertex->inputs = 3;

    GraphicsDescription& instanced = add();
    instanced.elements->push_back(PerInstance);
    instanced.vertex = {{.name = 5, .inputs = 3, .buffer3 = View}};
    instanced.stripCutValue = ddi::StripCut::At16Bits;

    GraphicsDescription& stenciled = add();
    stenciled.depthStencil->depthEnable = 0;
    stenciled.depthStencil->stencilEnable = 1;
    stenciled.depthStencil->front.passOperation = ddi::StencilOperation::Replace;
    stenciled.pixel = {{.name = 6, .readsDriverConstants = 1, .widths = 56}};

    GraphicsDescription& bare = add();
    bare = {.vertex = {{.name = 7, .scratchBytes = 1024}},
            .pixel = {{.name = 8, .widths = 16, .pixelControl = AccessesViews}},
            .blend = {},
            .rasterizer = {},
            .depthStencil = {},
            .sampleMask = 1};

    add().geometry = {{.name = 9, .buffer2 = View}};

    GraphicsDescription& streamed = add();
    streamed.geometry = {{.name = 10}};
    streamed.streamOutput = {{{0, 0, 0, 0xF}}, {16}};

    GraphicsDescription& full = add();
    tessellate(full, true);
    full.geometry = {{.name = 11, .readsThroughBindingTable = 1}};
    full.vertex->readsDriverConstants = 1;

    GraphicsDescription& withViews = add();
    withViews.views = {{0, 0}, {0, 1}, {0, 2}, {0, 3}};
    withViews.viewFlags = ddi::ViewInstancing::Masking;

    GraphicsDescription& withInstancedViews = add();
    withInstancedViews = all[11];
    withInstancedViews.elements->push_back(PerInstance);
    withInstancedViews.vertex = {{.name = 12, .inputs = 3}};

    add().vertex = {{.name = 13, .inputs = 1, .readsViewIndex = 1}};
    return all;
}

KernelMark KernelOf(const Draw& draw, DrawInputs::Stage stage, u32 kernel) {
    return base::Load<KernelMark>(draw.inputs->stages[stage].kernels.at(kernel).data());
}

SceneArguments ArgumentsOf(const Draw& draw, DrawInputs::Stage stage) {
    return ConstantsOf<SceneArguments>(draw, stage, 1);
}

DriverConstants DriverConstantsOf(const Draw& draw, DrawInputs::Stage stage) {
    return ConstantsOf<DriverConstants>(draw, stage, 2);
}

u64 AddressOf(const DrawInputs::SurfaceState& surface) {
    return (u64{surface[9]} << 32 | surface[8]) & 0xFFFF'FFFF'FFFF;
}

}  // namespace sim
