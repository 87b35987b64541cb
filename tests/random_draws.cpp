#include "tests/random_draws.h"

#include <gmock/gmock.h>

#include "cmdlist/list_object.h"
#include "descriptors/descriptor_heap.h"
#include "sim/slots.h"

namespace sim {

namespace {

using Stage = DrawInputs::Stage;
using Topology = ddi::PrimitiveTopology;

constexpr ddi::RootParameter ManyConstants{
    .type = ddi::RootParameter::Constants, .use = {0, 0, 20}, .visibility = 0};
// The topologies that are tried, each with the GPU's number for it.
const std::map<u32, u32> Topologies = {{Topology::Undefined, 1},
                                       {7, 1},
                                       {Topology::LineList, 2},
                                       {Topology::TriangleStrip, 5},
                                       {Topology::LineListWithAdjacency, 9},
                                       {Topology::TriangleStripWithAdjacency, 12},
                                       {Topology::PatchListOf1, 0x20},
                                       {Topology::PatchListOf32, 0x3F}};

// A call that passes no arrays.
template <class Slot, class... Arguments>
RandomDraws::Call CallOf(Slot slot, Arguments... arguments) {
    return [=](const CommandList& list) { list.Call(slot, arguments...); };
}

std::vector<u32> ActiveViews(const GraphicsDescription& description, u32 mask) {
    if (description.views.empty()) return {0};
    std::vector<u32> active;
    for (u32 i = 0; i < description.views.size(); ++i) {
        if (base::Bit(mask, i)) active.push_back(i);
    }
    return active;
}

bool StepsByInstance(const GraphicsDescription& description) {
    return std::ranges::any_of(description.elements.value_or(std::vector<ddi::InputElement>()),
                               [](const ddi::InputElement& element) {
                                   return element.classification == ddi::InputElement::PerInstance;
                               });
}

void CheckBuffers(const Draw& draw, const DrawModel& expected, const GraphicsDescription& description) {
    const DrawInputs& inputs = *draw.inputs;
    EXPECT_EQ(inputs.topology, Topologies.at(expected.topology));
    const ddi::IndexBufferView& indices = expected.indexBuffer;
    if (draw.isIndexed && indices.size != 0) {
        EXPECT_EQ(inputs.indices, (BoundBuffer{indices.address, indices.size,
                                               indices.format == ddi::Format::R16_UINT ? 2u : 4u}));
    } else {
        EXPECT_EQ(inputs.indices, BoundBuffer{});
    }
    for (const ddi::InputElement& element : description.elements.value_or(std::vector<ddi::InputElement>())) {
        const FetchedElement& fetched = inputs.elements.at(element.inputRegister);
        const ddi::VertexBufferView& view = expected.vertexBuffers[element.slot];
        EXPECT_EQ(fetched.slot, element.slot);
        EXPECT_EQ(fetched.buffer, (BoundBuffer{view.address, view.size, view.stride}));
        EXPECT_EQ(fetched.instanceStep.value_or(0), element.stepRate);
    }
    for (u32 slot = 0; slot < expected.streamOutput.size(); ++slot) {
        const ddi::StreamOutputBufferView& view = expected.streamOutput[slot];
        EXPECT_EQ(inputs.streamOutput[slot], (BoundBuffer{view.address, view.size, view.filledSizeAddress}));
    }
}

void CheckRectangles(const DrawInputs& inputs, const DrawModel& expected, bool isClamped) {
    i32 width = 0x4000, height = 0x4000;
    if (isClamped && (expected.hasDepth || !expected.targets.empty())) {
        const u32 divisor = expected.hasDepth ? 1 : expected.targets[0] + 1;
        width = Scene::Width / divisor, height = Scene::Height / divisor;
    }
    for (u32 i = 0; i < inputs.viewports.size(); ++i) {
        const auto [left, top, across, down, nearest, farthest] =
            i < expected.viewports.size() ? expected.viewports[i] : ddi::Viewport{.maxDepth = 1};
        EXPECT_EQ(inputs.viewports[i][0] * 2, across);
        EXPECT_EQ(inputs.viewports[i][1] * -2, down);
        EXPECT_EQ(inputs.viewports[i][12], left);
        EXPECT_EQ(inputs.viewports[i][14], top);
        EXPECT_EQ(inputs.depthRanges[i], (std::array{nearest, farthest}));

        std::array<i32, 4> pixels{0x3FFF, 0x3FFF, 0, 0};  // empty
        if (i < expected.scissors.size()) {
            const ddi::Rect given = expected.scissors[i];
            pixels = {given.left, given.top, std::min(given.right, width) - 1,
                      std::min(given.bottom, height) - 1};
        }
        EXPECT_TRUE(std::ranges::equal(inputs.scissors[i], pixels)) << "scissor rectangle " << i;
    }
}

}  // namespace

RandomDraws::RandomDraws(const Application& app, u32 seed)
    : scene(app),
      random_(seed),
      otherSignature_(app.device, {1, &ManyConstants, 0, nullptr, 0}),
      computeShader_(app.device, otherSignature_, {1}),
      computePipeline_(app.device, otherSignature_, computeShader_),
      otherHeap_(app.device, ddi::DescriptorHeapType::Views, 16) {
    for (const GraphicsDescription& description : descriptions_)
        pipelines_.emplace_back(app.device, scene.signature, description);
    for (const u32 i : {0, 1}) {
        const DescriptorHeap& heap = i == 0 ? scene.views : otherHeap_;
        heapAddresses_[i] =
            BRIVO::ObjectFromHandle<BRIVO::DescriptorHeap>(heap.Handle()).Storage().gpuAddress;
    }
}

void RandomDraws::Begin(const CommandList& list) {
    model = {};
    BRIVO::HandleRecord* const heap = scene.views.Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
    list.Call(slot::SetGraphicsRootSignature, scene.signature.Handle());
    list.Call(slot::SetComputeRootSignature, otherSignature_.Handle());
    list.Call(slot::SetPipelineState, pipelines_[0].Handle());
    list.Call(slot::IaSetVertexBuffers, 0, model.vertexBuffers.size(), nullptr);
}

void RandomDraws::Resume(const CommandList& list) const {
    BRIVO::HandleRecord* const heap = (model.heap == 0 ? scene.views : otherHeap_).Handle();
    list.Call(slot::SetDescriptorHeaps, 1, &heap);
    list.Call(slot::SetComputeRootSignature, otherSignature_.Handle());
    list.Call(slot::SetPipelineState,
              model.hasComputePipeline ? computePipeline_.Handle() : pipelines_[model.pipeline].Handle());
}

void RandomDraws::ResumeAll(const CommandList& list) const {
    const auto bind = [&](auto slot, const auto& views) {
        for (u32 i = 0; i < views.size(); ++i)
            list.Call(slot, i, 1, views[i].size != 0 ? &views[i] : nullptr);
    };
    Resume(list);
    list.Call(slot::SetGraphicsRootSignature, scene.signature.Handle());
    list.Call(slot::SetGraphicsRoot32BitConstants, SceneArguments::Constants, 4,
              model.arguments.constants.data(), 0);
    if (model.arguments.table != 0)
        list.Call(slot::SetGraphicsRootDescriptorTable, SceneArguments::Table, model.table);
    if (model.arguments.constantView != 0)
        list.Call(slot::SetGraphicsRootConstantBufferView, SceneArguments::ConstantView,
                  model.arguments.constantView);
    list.Call(slot::IaSetTopology, model.topology);
    bind(slot::IaSetVertexBuffers, model.vertexBuffers);
    bind(slot::SoSetTargets, model.streamOutput);
    list.Call(slot::IaSetIndexBuffer, model.indexBuffer.size != 0 ? &model.indexBuffer : nullptr);
    list.Call(slot::RsSetViewports, static_cast<u32>(model.viewports.size()), model.viewports.data());
    list.Call(slot::RsSetScissorRects, static_cast<u32>(model.scissors.size()), model.scissors.data());
    std::vector<u64> targets;
    for (const u32 target : model.targets) targets.push_back(scene.TargetView(target));
    const u64 depth = scene.DepthView();
    list.Call(slot::OmSetRenderTargets, static_cast<u32>(targets.size()), targets.data(), false,
              model.hasDepth ? &depth : nullptr);
}

bool RandomDraws::HasPlainPipeline() const {
    return !model.hasComputePipeline && descriptions_[model.pipeline].views.empty();
}

void RandomDraws::ExpectDraw(u32 vertices, u32 instances, u32 startVertex, u32 startInstance) {
    if (!isSkipped) expected_.push_back({model, false, vertices, instances, startVertex, startInstance, 0});
}

// --- The calls ---

RandomDraws::Call RandomDraws::Next() {
    using R = RandomDraws;
    constexpr Call (R::* Sorts[])() = {&R::NextDraw,   &R::NextDraw,       &R::NextPipeline, &R::NextArgument,
                                       &R::NextBuffer, &R::NextRectangles, &R::NextOutput};
    return (this->*Sorts[Below(std::size(Sorts))])();
}

RandomDraws::Call RandomDraws::NextDraw() {
    if (Below(model.hasComputePipeline ? 2 : 16) == 0) {
        dispatches_ += model.hasComputePipeline && !isSkipped;
        return CallOf(slot::Dispatch, 1u, 1u, 1u);
    }
    const bool isIndexed = Below(2) != 0;
    const ExpectedDraw draw{model,
                            isIndexed,
                            Below(16),
                            Below(12),
                            Below(9),
                            Below(9),
                            isIndexed ? static_cast<i32>(Below(9)) - 4 : 0};
    if (!model.hasComputePipeline && !isSkipped && draw.vertices != 0 && draw.instances != 0) Expect(draw);
    if (!isIndexed)
        return CallOf(slot::DrawInstanced, draw.vertices, draw.instances, draw.startVertex,
                      draw.startInstance);
    return CallOf(slot::DrawIndexedInstanced, draw.vertices, draw.instances, draw.startVertex,
                  draw.baseVertex, draw.startInstance);
}

// The GPU goes through the instances once for each view. So if elements step by instance, one draw cannot
// show several views.
void RandomDraws::Expect(const ExpectedDraw& draw) {
    const GraphicsDescription& description = descriptions_[draw.model.pipeline];
    const std::vector<u32> active = ActiveViews(description, draw.model.viewMask);
    const std::size_t viewsOfDraw = StepsByInstance(description) ? 1 : 4;
    std::size_t first = 0;
    do {
        ExpectedDraw& part = expected_.emplace_back(draw);
        part.views.assign(active.begin() + first,
                          active.begin() + std::min(first + viewsOfDraw, active.size()));
        first += viewsOfDraw;
    } while (first < active.size());
}

RandomDraws::Call RandomDraws::NextPipeline() {
    model.hasComputePipeline = Below(5) == 0;
    if (model.hasComputePipeline) return CallOf(slot::SetPipelineState, computePipeline_.Handle());
    model.pipeline = Below(static_cast<u32>(pipelines_.size()));
    return CallOf(slot::SetPipelineState, pipelines_[model.pipeline].Handle());
}

RandomDraws::Call RandomDraws::NextArgument() {
    SceneArguments& arguments = model.arguments;
    switch (Below(10)) {
        case 0:
            if (Below(2) == 0) {
                if (!isInBundle) arguments = {};
                // Bundles ignore this call, so a list that gets the same calls must not get it.
                return [onlyInBundles = isInBundle](const CommandList& list) {
                    const auto& object = BRIVO::ObjectFromHandle<BRIVO::ListObject>(list.Handle());
                    if (!onlyInBundles || object.type == ddi::CommandListType::Bundle)
                        list.Call(slot::ClearRootArguments);
                };
            }
            arguments = {};
            if (Below(2) == 0) {
                return [this](const CommandList& list) {
                    list.Call(slot::SetGraphicsRootSignature, nullptr);
                    list.Call(slot::SetGraphicsRoot32BitConstant, SceneArguments::Constants, 1, 0);
                    list.Call(slot::SetGraphicsRootSignature, scene.signature.Handle());
                };
            }
            return [this](const CommandList& list) {
                for (const RootSignature* signature : {&otherSignature_, &scene.signature})
                    list.Call(slot::SetGraphicsRootSignature, signature->Handle());
            };
        case 1:
            if (isInBundle) return CallOf(slot::SetGraphicsRootSignature, scene.signature.Handle());
            model.heap = Below(2);
            return [heap = (model.heap == 0 ? scene.views : otherHeap_).Handle()](const CommandList& list) {
                list.Call(slot::SetDescriptorHeaps, 1, &heap);
            };
        case 2:
            return CallOf(slot::SetComputeRoot32BitConstant, 0u, Below(1000), Below(4));
        case 3: {
            const u64 table = model.table = scene.views.GpuStart() + 64 * Below(12);
            arguments.table = Scene::TableValue(table);
            return CallOf(slot::SetGraphicsRootDescriptorTable, SceneArguments::Table, table);
        }
        case 4:
        case 5:
            arguments.constantView = base::CanonicalAddress(SomeAddress());
            return CallOf(slot::SetGraphicsRootConstantBufferView, SceneArguments::ConstantView,
                          arguments.constantView);
        case 6: {
            const std::array values{arguments.constants[1] = Below(1000),
                                    arguments.constants[2] = Below(1000)};
            return [=](const CommandList& list) {
                list.Call(slot::SetGraphicsRoot32BitConstants, SceneArguments::Constants, 2, values.data(),
                          1);
            };
        }
        default: {
            const u32 offset = Below(4);
            arguments.constants[offset] = Below(1000);
            return CallOf(slot::SetGraphicsRoot32BitConstant, SceneArguments::Constants,
                          arguments.constants[offset], offset);
        }
    }
}

RandomDraws::Call RandomDraws::NextBuffer() {
    const bool unbinds = Below(4) == 0;
    // Changes some adjacent slots.
    const auto change = [&](auto slot, auto& views, auto makeView) -> Call {
        const u32 first = Below(static_cast<u32>(views.size())),
                  count = Below(static_cast<u32>(views.size()) - first + 1);
        for (auto& view : std::span(views).subspan(first, count))
            view = unbinds ? decltype(makeView()){} : makeView();
        return [=](const CommandList& list) {
            list.Call(slot, first, count, unbinds ? nullptr : &views[first]);
        };
    };
    switch (Below(5)) {
        case 0:
            model.topology = std::next(Topologies.begin(), Below(static_cast<u32>(Topologies.size())))->first;
            return CallOf(slot::IaSetTopology, model.topology);
        case 1:
            model.indexBuffer = {SomeAddress() + 2, 4 + Below(99),
                                 Below(2) == 0 ? ddi::Format::R16_UINT : ddi::Format::R32_UINT};
            if (unbinds) model.indexBuffer = {};
            return [=, view = model.indexBuffer](const CommandList& list) {
                list.Call(slot::IaSetIndexBuffer, unbinds ? nullptr : &view);
            };
        case 2:
            return change(slot::SoSetTargets, model.streamOutput, [&] {
                constexpr u32 Outputs = 0x8000;  // after all that draws read
                return ddi::StreamOutputBufferView{SomeAddress() + Outputs, 4 + 4 * Below(99), SomeAddress()};
            });
        default:
            return change(slot::IaSetVertexBuffers, model.vertexBuffers, [&] {
                return ddi::VertexBufferView{SomeAddress() + 1, 1 + Below(999), Below(2049)};
            });
    }
}

RandomDraws::Call RandomDraws::NextRectangles() {
    const u32 count = Below(8) == 0 ? ddi::MaxViewports : Below(3);
    if (Below(2) == 0) {
        const auto some = [&] { return static_cast<f32>(Below(100)); };
        model.viewports.resize(count);
        for (ddi::Viewport& viewport : model.viewports)
            viewport = {some(), some(), some(), some(), some() / 200, 0.5f + some() / 200};
        return [=, given = model.viewports](const CommandList& list) {
            list.Call(slot::RsSetViewports, count, given.data());
        };
    }
    const auto some = [&](u32 end) { return static_cast<i32>(Below(end)); };
    model.scissors.resize(count);
    for (ddi::Rect& rectangle : model.scissors)
        rectangle = {some(20), some(20), 20 + some(80), 20 + some(80)};
    return [=, given = model.scissors](const CommandList& list) {
        list.Call(slot::RsSetScissorRects, count, given.data());
    };
}

RandomDraws::Call RandomDraws::NextOutput() {
    switch (Below(6)) {
        case 0:
            for (f32& channel : model.blendFactor) channel = static_cast<f32>(Below(9)) / 8;
            return [given = model.blendFactor](const CommandList& list) {
                list.Call(slot::OmSetBlendFactor, &given);
            };
        case 1:
            model.stencilReference = Below(3) == 0 ? 0 : Below(256);
            return CallOf(slot::OmSetStencilRef, model.stencilReference | Below(2) << 8);
        case 2:
            model.viewMask = Below(32);
            return CallOf(slot::SetViewInstanceMask, model.viewMask);
        case 3: {
            const std::array<ddi::SamplePosition, 4> given{
                {{static_cast<i8>(Below(7) + 1), static_cast<i8>(Below(8))}}};
            constexpr u32 NoSuchCount = 3;  // such a call is dropped
            const u32 samples = std::array{0u, 4u, NoSuchCount}[Below(3)];
            if (samples != NoSuchCount)
                model.samplePosition = samples != 0 ? std::optional(given[0]) : std::nullopt;
            return [=](const CommandList& list) {
                list.Call(slot::SetSamplePositions, samples, 1, given.data());
            };
        }
        default: {
            const bool isOneRange = Below(2) == 0;
            model.hasDepth = Below(2) == 0;
            model.targets.resize(Below(isOneRange ? 3 : 9));
            std::vector<u64> handles;
            for (u32 i = 0; i < model.targets.size(); ++i) {
                model.targets[i] = isOneRange ? i : Below(2);
                if (i == 0 || !isOneRange) handles.push_back(scene.TargetView(model.targets[i]));
            }
            return [=, count = static_cast<u32>(model.targets.size()), hasDepth = model.hasDepth,
                    depth = scene.DepthView()](const CommandList& list) {
                list.Call(slot::OmSetRenderTargets, count, handles.data(), isOneRange,
                          hasDepth ? &depth : nullptr);
            };
        }
    }
}

// --- The checks ---

void RandomDraws::CheckStages(const Draw& draw, const DrawModel& expected,
                              const std::vector<u32>& views) const {
    const GraphicsDescription& description = descriptions_[expected.pipeline];
    const std::optional<ShaderTraits> shaders[] = {description.vertex, description.hull, description.domain,
                                                   description.geometry, description.pixel};
    const auto pushedOf = [&](const ShaderTraits::RootBuffer& view) {
        const u64 address = expected.arguments.constantView;
        if (view.registers == 0 || address == 0) return std::vector<u8>();
        const u8* start =
            &scene.data.At<u8>(address - base::CanonicalAddress(scene.data.Address()) + view.offset);
        return std::vector<u8>(start, start + 32 * view.registers);
    };
    for (const Stage stage : {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry, Stage::Pixel}) {
        SCOPED_TRACE(stage);
        const StageInputs& inputs = draw.inputs->stages[stage];
        const std::optional<ShaderTraits>& shader = shaders[stage];
        ASSERT_EQ(!inputs.kernels.empty(), shader.has_value());
        if (!shader) continue;
        for (u32 i = 0; i < inputs.kernels.size(); ++i)
            EXPECT_EQ(KernelOf(draw, stage, i).code, CodeHashOf(*shader));
        EXPECT_EQ(ArgumentsOf(draw, stage), expected.arguments);
        EXPECT_EQ(inputs.constants[3], pushedOf(shader->buffer3));
        if (shader->readsDriverConstants != 0) {
            const DriverConstants constants = DriverConstantsOf(draw, stage);
            EXPECT_EQ(constants.heapAddress, base::CanonicalAddress(heapAddresses_[expected.heap]));
            EXPECT_EQ(constants.stencilReference, stage == Stage::Pixel ? expected.stencilReference : 0);
        } else if (stage == Stage::Vertex && (!description.views.empty() || shader->readsViewIndex != 0)) {
            const DriverConstants constants = DriverConstantsOf(draw, stage);
            EXPECT_EQ(constants.views[0], views.size());
            for (u32 i = 0; i < views.size(); ++i) EXPECT_EQ(constants.views[1] >> 2 * i & 3, views[i]);
        } else {
            EXPECT_EQ(inputs.constants[2], pushedOf(shader->buffer2));
        }
    }
    EXPECT_EQ(draw.inputs->viewHeap, heapAddresses_[expected.heap]);
}

// Expects that the commands that depend only on the pipeline state are the same in all of its draws.
void RandomDraws::CheckPipelineCommands(const Draw& draw, const DrawModel& expected) {
    const DrawInputs& inputs = *draw.inputs;
    const std::pair build(expected.pipeline, KernelOf(draw, Stage::Vertex).compileMode);
    const DrawInputs& first = firstInputs_.try_emplace(build, inputs).first->second;
    EXPECT_EQ(inputs.blendTable, first.blendTable);
    for (const auto& [name, words] : inputs.commands) {
        if (name.ends_with("Buffer") || name == "CmdClearParameters" || name == "CmdSamplePattern") continue;
        if (name == "CmdDepthStencil") {
            constexpr u32 WritesStencil = 4;  // may depend on the stencil reference too
            EXPECT_EQ(words[1] | WritesStencil, first.commands.at(name)[1] | WritesStencil);
        } else {
            EXPECT_EQ(words, first.commands.at(name)) << name;
        }
    }

    const GraphicsDescription& description = descriptions_[expected.pipeline];
    const u32 standard = 0x62, center = 0x88;
    const auto custom = expected.samplePosition;
    EXPECT_EQ(inputs.commands.at("CmdSamplePattern")[7] & 0xFF, custom ? center + 16 * custom->x + custom->y
                                                                : description.samples.quality != 0
                                                                    ? center
                                                                    : standard);
    const bool replacesStencil = description.depthStencil && description.depthStencil->stencilEnable != 0;
    EXPECT_EQ(base::Bit(inputs.commands.at("CmdDepthStencil")[1], 2), replacesStencil);
}

void RandomDraws::CheckOutput(const DrawInputs& inputs, const DrawModel& expected) const {
    const auto surfaceOf = [&](u32 target) {
        return base::Load<DrawInputs::SurfaceState>(reinterpret_cast<const void*>(scene.TargetView(target)));
    };
    for (u32 i = 0; i < inputs.targets.size(); ++i)
        EXPECT_EQ(AddressOf(inputs.targets[i]),
                  i < expected.targets.size() ? AddressOf(surfaceOf(expected.targets[i])) : 0);
    EXPECT_EQ(inputs.depthAddress != 0, expected.hasDepth);
    EXPECT_EQ(inputs.blendFactor, expected.blendFactor);
    EXPECT_EQ(inputs.stencilReference, expected.stencilReference);
}

u64 RandomDraws::VertexCount() const {
    u64 count = 0;
    for (const ExpectedDraw& draw : expected_) count += draw.vertices * draw.instances * draw.views.size();
    return count;
}

// For the rarer topologies, the simulated GPU counts each vertex as a primitive.
u64 RandomDraws::PrimitiveCount() const {
    u64 count = 0;
    for (const ExpectedDraw& draw : expected_) {
        const u32 primitives = draw.model.topology == Topology::LineList ? draw.vertices / 2
                               : draw.model.topology == Topology::TriangleStrip
                                   ? std::max(draw.vertices, 2u) - 2
                                   : draw.vertices;
        count += primitives * draw.instances * draw.views.size();
    }
    return count;
}

bool RandomDraws::HasRecorded(const Draw& draw) const {
    return draw.inputs != nullptr && std::ranges::count(heapAddresses_, draw.inputs->viewHeap) != 0;
}

void RandomDraws::Check(const std::vector<Draw>& draws) {
    std::size_t number = 0;
    for (const Draw& draw : draws) {
        if (draw.inputs == nullptr) continue;
        ASSERT_LT(number, expected_.size());
        const ExpectedDraw& expected = expected_[number++];
        SCOPED_TRACE("draw " + std::to_string(number) + " with pipeline " +
                     std::to_string(expected.model.pipeline));
        const GraphicsDescription& description = descriptions_[expected.model.pipeline];
        EXPECT_EQ(
            std::tuple(draw.isIndexed, draw.vertexCount, draw.instanceCount, draw.startVertex,
                       draw.startInstance, draw.baseVertex),
            std::tuple(expected.isIndexed, expected.vertices, expected.instances * expected.views.size(),
                       expected.startVertex, expected.startInstance, expected.baseVertex));
        CheckStages(draw, expected.model, expected.views);
        CheckPipelineCommands(draw, expected.model);
        CheckBuffers(draw, expected.model, description);
        CheckRectangles(*draw.inputs, expected.model,
                        !description.pixel || description.pixel->pixelControl == 0);
        CheckOutput(*draw.inputs, expected.model);
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_EQ(number, expected_.size());
    expected_.clear();
}

}  // namespace sim
