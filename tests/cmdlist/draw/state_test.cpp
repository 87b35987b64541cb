#include "cmdlist/draw/draws.h"
#include "cmdlist/draw/view_instancing.h"
#include "core/adapter.h"
#include "descriptors/target_descriptors.h"
#include "siblings/compiled_programs.h"
#include "tests/cmdlist/draw/draw_test.h"
#include "tests/target_views.h"

namespace draw_test {
namespace {

using BRIVO::MemoryUsage;
using sim::Switch;
using Words = std::vector<u32>;

class DrawState : public DrawTest {
  protected:
    Words Last(std::string_view name) const {
        const std::span<const u32> words = CommandsNamed(name).back()->dwords;
        return {words.begin(), words.end()};
    }
    u32 CacheControl(MemoryUsage usage) const {
        return BRIVO::ObjectFromHandle<BRIVO::Device>(app->device.Handle())
            .adapter.layoutModule.Caches()[usage];
    }
    const DrawInputs& DrawOnce() {
        Draw();
        return *RunDraws().at(0).inputs;
    }
    static sim::GraphicsDescription StencilOnly() { return sim::VariedPipelines()[6]; }
};

TEST_F(DrawState, IsWrittenInTheWordsThatTheGpuExpects) {
    const u64 address = base::CanonicalAddress(scene->data.Address());
    const u32 low = static_cast<u32>(address), high = static_cast<u32>(address >> 32);
    const ddi::VertexBufferView vertices[] = {{address, 0, 0x1008}, {address + 4, 96, 8}};
    const ddi::IndexBufferView indices{address + 8, 40, ddi::Format::R32_UINT};
    const ddi::StreamOutputBufferView output{address + 16, 64, address + 128};
    Draw();
    list->Call(slot::IaSetVertexBuffers, 30, 2, vertices);
    list->Call(slot::IaSetVertexBuffers, 5, 1, nullptr);
    list->Call(slot::IaSetIndexBuffer, &indices);
    list->Call(slot::SoSetTargets, 2, 1, &output);
    list->Call(slot::DrawIndexedInstanced, 6, 2, 7, -3, 9);
    RunDraws();

    const u32 ofVertices = CacheControl(MemoryUsage::VertexBuffer) << 16;
    EXPECT_EQ(Last("CmdVertexBuffers"), (Words{0x7808000B, 0x14006000, 0, 0, 0, 0x78006008 | ofVertices, low,
                                               high, 0, 0x7C004008 | ofVertices, low + 4, high, 96}));
    EXPECT_EQ(Last("CmdIndexBuffer"),
              (Words{0x780A0003, 0x200 | CacheControl(MemoryUsage::IndexBuffer), low + 8, high, 40}));
    EXPECT_EQ(Last("CmdStreamOutBuffer"),
              (Words{0x79180006, 0xC0300000 | CacheControl(MemoryUsage::StreamOutput) << 22, low + 16,
                     high & 0xFFFF, 15, low + 128, high & 0xFFFF, 0xFFFFFFFF}));
    EXPECT_EQ(Last("CmdClearParameters"), (Words{0x78040001, std::bit_cast<u32>(0.5f), 1}));
    EXPECT_EQ(Last("CmdDrawPrimitive"), (Words{0x7B000105, 0x100, 6, 7, 2, 9, 0xFFFFFFFD}));
    const Words constants = Last("CmdConstantsPS");
    EXPECT_EQ(constants, (Words{0x78170009 | CacheControl(MemoryUsage::ConstantBuffer) << 8, 0x10000, 0, 0, 0,
                                constants[5], constants[6], 0, 0, 0, 0}));
    EXPECT_THAT(CommandsBefore(1), ElementsAre("CmdStreamOutBuffer", "CmdPipeFlush", "CmdIndexBuffer",
                                               "CmdPipeFlush", "CmdVertexBuffers"));
}

TEST_F(DrawState, NeedsNothingButAPipelineState) {
    Draw();
    RunDraws();
    app->allocator.Reset();
    list->Reset(app->pool);
    Draw();
    EXPECT_THAT(RunDraws(), IsEmpty());

    list->Reset(app->pool);
    Bind(Make({.vertex = std::nullopt}));
    Draw();
    Bind(Make({}));
    const DrawInputs& inputs = DrawOnce();
    EXPECT_THAT(runtime.kernel.gpu.draws, SizeIs(1)) << "nothing is drawn without a vertex shader";
    EXPECT_EQ(sim::AddressOf(inputs.targets[0]), 0u) << "the target of the previous list is unbound";
    EXPECT_EQ(inputs.depthAddress, 0u);
    EXPECT_THAT(inputs.stages[DrawInputs::Vertex].constants, testing::Each(IsEmpty()));
}

TEST_F(DrawState, RefusesWhatItHasNoRoomFor) {
    const ddi::Viewport viewports[17]{};
    list->Call(slot::RsSetViewports, 17, viewports);
    list->Call(slot::RsSetScissorRects, 1, nullptr);
    list->Call(slot::IaSetVertexBuffers, 31, 2, nullptr);
    list->Call(slot::SoSetTargets, ~0u, 2, nullptr);
    list->Call(slot::OmSetBlendFactor, nullptr);
    EXPECT_EQ(list->TakeErrors(), std::vector(5, E_INVALIDARG));
    EXPECT_EQ(DrawOnce().scissors[0][2], sim::Scene::Width - 1);
}

TEST_F(DrawState, ScissorRectanglesIncludeTheirLastPixel) {
    using Pixels = std::array<u16, 4>;
    constexpr Pixels Nothing{0x3FFF, 0x3FFF, 0, 0};
    const std::pair<ddi::Rect, Pixels> cases[] = {
        {{1, 2, 3, 5}, {1, 2, 2, 4}},      {{-5, -5, 20000, 20000}, {0, 0, 0x3FFF, 0x3FFF}},
        {{0, 0, 0, 0}, Nothing},           {{7, 0, 3, 9}, Nothing},
        {{0, 0x4000, 9, 0x4009}, Nothing}, {{-9, 0, 0, 9}, Nothing},
    };
    std::vector<ddi::Rect> rectangles;
    for (const auto& [rectangle, pixels] : cases) rectangles.push_back(rectangle);
    list->Call(slot::RsSetScissorRects, static_cast<u32>(rectangles.size()), rectangles.data());

    // A null view has no edge to clamp the rectangles to.
    const ddi::DepthStencilViewDescription none{
        nullptr, ddi::Format::D32_FLOAT, ddi::ViewDimension::Texture2D, 0, 0, 0, 1};
    app->device.Call(slot::CreateDepthStencilView, &none, scene->DepthView());
    scene->BindTargets(*list, {}, true);
    const DrawInputs& inputs = DrawOnce();
    for (std::size_t i = 0; i < std::size(cases); ++i) EXPECT_EQ(inputs.scissors[i], cases[i].second) << i;
}

TEST_F(DrawState, ViewportsHaveGuardBands) {
    using State = std::array<f32, 16>;
    const ddi::Viewport viewports[] = {
        {256, 512, 512, 1024, 0.25f, 1}, {0, 1536, 1024, -1024, 0, 1}, {4, 4, 0, 8, 0, 1}};
    list->Call(slot::RsSetViewports, 3, viewports);
    const DrawInputs& inputs = DrawOnce();
    EXPECT_EQ(inputs.viewports[0],
              (State{256, -512, 0.75f, 512, 1024, 0.25f, 0, 0, -126, 126, -62, 62, 256, 767, 512, 1535}));
    EXPECT_EQ(inputs.viewports[1],
              (State{512, 512, 1, 512, 1024, 0, 0, 0, -63, 63, -62, 62, 0, 1023, 512, 1535}));
    EXPECT_EQ(inputs.viewports[2], (State{0, -4, 1, 4, 8, 0, 0, 0, -1, 1, -1, 1, 4, 3, 4, 11}));
    EXPECT_EQ(inputs.viewports[3], (State{0, 0, 0, 0, 0, 0, 0, 0, -1, 1, -1, 1}));
}

TEST_F(DrawState, AClearLeavesTheViewportsInMemory) {
    const ddi::Viewport other{0, 0, 8, 8, 0.25f, 0.5f};
    Draw();
    for (const bool changes : {false, true}) {
        sim::ClearTarget(app->device, *list, {scene->targets[0]}, {});
        if (changes) list->Call(slot::RsSetViewports, 1, &other);
        Draw();
    }
    const std::vector<sim::Draw>& draws = RunDraws();
    for (const char* pointer : {"CmdClipViewportPointer", "CmdDepthRangePointer"}) {
        std::vector<u32> places;
        for (const sim::Draw& draw : draws) {
            if (draw.inputs != nullptr) places.push_back((*draw.state->Find(pointer))[1]);
        }
        ASSERT_THAT(places, SizeIs(3));
        EXPECT_EQ(places[0], places[1]);
        EXPECT_NE(places[1], places[2]);
    }
}

TEST_F(DrawState, SomeGpusClipViewportsToTheStencilWhenOnlyThatIsTested) {
    for (const bool tracks : {false, true}) {
        StartOn(sim::FrontEnd().With(Switch::TracksViewportExtent, tracks));
        const ddi::Viewport large{4, 100, 200, 10, 0, 1};
        list->Call(slot::RsSetViewports, 1, &large);
        const sim::GraphicsPipeline& stencilOnly = Make(StencilOnly());
        for (const sim::GraphicsPipeline* pipeline :
             {&scene->pipeline, &stencilOnly, &scene->pipeline, &stencilOnly}) {
            Bind(*pipeline);
            Draw();
        }
        scene->BindTargets(*list, {1}, false);
        Draw();
        std::vector<f32> lastPixels;
        for (const sim::Draw& draw : RunDraws()) {
            lastPixels.push_back(draw.inputs->viewports[0][13]);
            EXPECT_THAT(std::span(draw.inputs->viewports[0]).first(5), ElementsAre(100, -5, 1, 104, 105))
                << "the viewport transform does not change";
        }
        const f32 cut = tracks ? sim::Scene::Width - 1 : 203;
        EXPECT_THAT(lastPixels, ElementsAre(203, cut, 203, cut, 203));
        EXPECT_EQ(runtime.kernel.gpu.draws[1].inputs->viewports[0][15],
                  tracks ? sim::Scene::Height - 1 : 109);
    }
}

TEST_F(DrawState, StreamOutputIsBoundForEachDrawIfItHasRoom) {
    const u64 address = scene->data.Address();
    const ddi::StreamOutputBufferView views[] = {{address, 3, address + 256}, {address, 64, address + 256}};
    list->Call(slot::SoSetTargets, 0, 2, views);
    Draw();
    Draw();
    list->Call(slot::SoSetTargets, 1, 1, nullptr);
    Draw();
    Draw();
    EXPECT_EQ(RunDraws().at(0).inputs->streamOutput[0], sim::BoundBuffer{});
    EXPECT_THAT(CommandsBefore(1), ElementsAre("CmdStreamOutBuffer", "CmdPipeFlush"));
    EXPECT_THAT(CommandsBefore(2), ElementsAre("CmdStreamOutBuffer"));
    EXPECT_THAT(CommandsBefore(3), IsEmpty());
}

TEST_F(DrawState, ACompressedTargetGetsItsClearColorWhenTheListRuns) {
    using State = BRIVO::SurfaceStateDescriptor;
    constexpr u32 Record = 4096;
    auto& view = *reinterpret_cast<BRIVO::RenderTargetViewDescriptor*>(scene->TargetView(0));
    State state(view.surface);
    state.Set(State::AuxMode, State::AuxiliaryMode::LosslessCompression);
    view.surface = state.dwords;
    view.auxStateAddress = scene->data.Address() + Record;
    scene->BindTargets(*list, {1, 0}, false);
    view = {};  // the list has copied the view

    const DrawInputs::SurfaceState& found = DrawOnce().targets[1];
    EXPECT_THAT(std::span(found).subspan(State::ClearValue),
                ElementsAre(Record + 16, Record + 20, Record + 24, Record + 28));
    EXPECT_EQ(found[0], state.dwords[0]);
    EXPECT_THAT((scene->data.At<std::array<u32, 3>>(Record)), ElementsAre(Record, 1, state.dwords[0]));
}

TEST_F(DrawState, TheCenteredSamplesOfAPipelineStateEndWithTheList) {
    Bind(Make(sim::VariedPipelines()[2]));
    EXPECT_EQ(DrawOnce().commands.at("CmdSamplePattern")[1], 0x88888888);
    EXPECT_EQ(Last("CmdSamplePattern")[1], 0xC75A7599);
}

TEST_F(DrawState, StagesKeepTheirShareOfTheConstantSpace) {
    const auto sharesOf = [](const sim::Draw& draw) {
        Words shares;
        for (const char* stage : {"PS", "VS", "GS", "HS", "DS"})
            shares.push_back((*draw.state->Find(std::string("CmdPushConstantSpace") + stage))[1]);
        return shares;
    };
    for (const bool isShifted : {false, true}) {
        StartOn(sim::FrontEnd().With(Switch::ShiftsFirstPushConstants, isShifted));
        for (const u32 number : {0, 8, 3, 0}) {
            Bind(Make(sim::VariedPipelines()[number]));
            Draw();
        }
        const std::vector<sim::Draw>& draws = RunDraws();
        const u32 shift = isShifted ? 0x40000 - 4 : 0;
        EXPECT_THAT(sharesOf(draws.at(0)), ElementsAre(shift + 16, 0x100010, 0, 0, 0));
        EXPECT_THAT(sharesOf(draws.at(1)), ElementsAre(shift + 12, 0xC000C, 0x180008, 0, 0));
        EXPECT_THAT(sharesOf(draws.at(3)), ElementsAre(shift + 6, 0x60008, 0xE0006, 0x140006, 0x1A0006));
        EXPECT_THAT(CommandsNamed("CmdPushConstantSpacePS"), SizeIs(3));
        EXPECT_THAT(CommandsNamed("CmdConstantsGS"), SizeIs(3))
            << "at the start, with the stage, and once after it";
    }
}

TEST_F(DrawState, SomeGpusNeedWorkaroundsForConstants) {
    StartOn(sim::FrontEnd()
                .With(Switch::RenewsPixelPushConstants)
                .With(Switch::ConstantsNeedBindingTableCommand)
                .With(Switch::DummyPixelConstantRead));
    for (u32 i = 0; i < 101; ++i) {
        SetConstant(i);
        Draw();
    }
    EXPECT_THAT(RunDraws().at(0).inputs->stages[DrawInputs::Pixel].constants[3], IsEmpty());
    EXPECT_THAT(CommandsBefore(48),
                ElementsAre("CmdConstantsVS", "CmdConstantsPS", "CmdBindingTableVS", "CmdBindingTablePS"));
    for (const u32 draw : {49, 99}) EXPECT_EQ(CommandsBefore(draw).at(1), "CmdPushConstantSpacePS");

    list->Reset(app->pool);
    Bind(Make({}));
    EXPECT_THAT(DrawOnce().stages[DrawInputs::Pixel].constants[3], SizeIs(32))
        << "a dummy constant, as the pixel shader has none";
}

TEST_F(DrawState, WorkOfUnknownSizeIsRecordedForEachView) {
    Bind(Make(sim::VariedPipelines()[11]));
    list->Call(slot::SetViewInstanceMask, 0b1010);
    auto& inside = BRIVO::ObjectFromHandle<BRIVO::CommandList>(list->Handle());
    ASSERT_TRUE(BRIVO::PrepareDraw(inside));
    for (int i = 0; i < 2; ++i) {
        BRIVO::DrawPerView(inside, [&] { new (inside.GetCurrentCommandBuffer()) BRIVO::CmdDrawPrimitive; });
    }
    Draw();
    std::vector<Words> views;
    for (const sim::Draw& draw : RunDraws()) {
        const sim::DriverConstants constants = sim::DriverConstantsOf(draw, DrawInputs::Vertex);
        views.push_back({constants.views[0], constants.views[1]});
    }
    EXPECT_THAT(views, ElementsAre(Words{1, 1}, Words{1, 3}, Words{1, 1}, Words{1, 3}, Words{2, 0b1101}));
}

TEST_F(DrawState, WaitsForTheMemoryOfItsPipelineStates) {
    static const auto makeResident = runtime.kernelCallbacks.MakeResident;
    constexpr u32 ScratchBytes = 1024;  // memory that no earlier pipeline state has
    sim::Compiler().onProgram = [](unsigned slot, void* record) {
        if (slot == sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CompileVsStage>())
            static_cast<siblings::CompiledVsProgram*>(record)->head.scratchBytes = ScratchBytes;
    };
    runtime.kernel.isPagingSlow = true;
    app->device.kernelCallbacks.MakeResident = [](u64 device, ddi::MakeResidentArguments* arguments) {
        return makeResident(device, arguments) == E_PENDING ? S_OK : E_FAIL;
    };
    Draw();  // the list takes its own memory first
    sim::GraphicsDescription description = sim::Scene::Description();
    description.vertex = {{77}};
    Bind(Make(description));
    Draw();
    const auto& inside = BRIVO::ObjectFromHandle<BRIVO::CommandList>(list->Handle());
    const u64 ofListAlone = inside.state.residency.value;
    EXPECT_THAT(RunDraws(), SizeIs(2));
    EXPECT_GT(inside.state.residency.value, ofListAlone);
}

TEST_F(DrawState, AListThatSamplesDepthLeavesTheStencilToThePixelShader) {
    constexpr u32 StencilBits = 0x1C, DepthEntry = 9, Mark = 0xABCD;
    auto& inside = BRIVO::ObjectFromHandle<BRIVO::CommandList>(list->Handle());
    inside.state.draws.samplesDepth = true;
    reinterpret_cast<BRIVO::DepthStencilViewDescriptor*>(scene->DepthView())->surface[3] = Mark;
    scene->BindTargets(*list, {0}, true);
    Bind(Make(StencilOnly()));
    Draw();
    const u64 surfaceStates = inside.memory.surfaceStates.BaseAddress();
    RunDraws();
    EXPECT_EQ(Last("CmdDepthStencil")[1] & StencilBits, 0u);

    const auto dwordAt = [&](u32 offset, u32 dword) {
        const std::lock_guard lock(runtime.kernel.mutex);
        return base::Load<u32>(runtime.kernel.Reach(surfaceStates + offset).memory, dword * sizeof(u32));
    };
    EXPECT_EQ(dwordAt(dwordAt(Last("CmdBindingTablePS")[1], DepthEntry), 3), Mark);
}

// Tests the checks of the simulated GPU, with a good draw from which one command is removed or changed.
TEST_F(DrawState, IsRefusedByTheGpuWhenItIsIncompleteOrContradictsItself) {
    Bind(Make(sim::VariedPipelines()[3]));
    Draw();
    const sim::Draw good = RunDraws().at(0);
    const struct {
        const char* command;
        std::optional<std::pair<u32, u32>> dwordAndValue;
        const char* problem;
    } cases[] = {
        {"CmdScissorStatePointer", {}, "has no CmdScissorStatePointer"},
        {"CmdStageDataHS", {{1, 0x20000000}}, "runs the HS without its URB share"},
        {"CmdTessellator", {{1, 0}}, "only some of the stages of tessellation"},
        {"CmdPushConstantSpaceDS", {{1, 0}}, "more constants for the DS"},
        {"CmdPushConstantSpaceDS", {{1, 8}}, "overlap"},
        {"CmdPixelShaderExtra", {{1, 0}}, "which is disabled"},
        {"CmdMultisample", {{1, 4}}, "no null target"},
        {"CmdVertexElements", {{1, 0x26000000}}, "a vertex element without a buffer"},  // from slot 9
    };
    for (const auto& [name, change, problem] : cases) {
        sim::Command command = *good.state->Find(name);
        Words words(command.dwords.begin(), command.dwords.end());
        if (change) words[change->first] = change->second;
        command.dwords = words;
        const auto state = std::make_shared<sim::GpuState>(*good.state);
        state->vertexBuffers.erase(9);
        state->commands[sim::IndexOf(name)] = change ? std::make_shared<sim::Command>(command) : nullptr;
        sim::Draw bad = good;
        bad.state = state;
        EXPECT_THAT([&] { sim::ReadDrawInputs(runtime.kernel, bad); },
                    testing::ThrowsMessage<sim::GpuFault>(testing::HasSubstr(problem)));
    }
}

}  // namespace
}  // namespace draw_test
