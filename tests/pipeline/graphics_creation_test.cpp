#include "core/device.h"
#include "pipeline/fixed_states.h"
#include "pipeline/shader.h"
#include "tests/failures.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

using namespace BRIVO;
using testing::ElementsAre;

using GraphicsCreationTest = PipelineTest;

// Fills the description with garbage from `end` on, where an older runtime's description ends.
template <class Description>
Description WithGarbageFrom(Description description, std::size_t end) {
    std::memset(reinterpret_cast<u8*>(&description) + end, 0xEE, sizeof description - end);
    return description;
}

TEST_F(GraphicsCreationTest, OlderDescriptionsEndEarlier) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsParts parts(app->device, signature, {.mesh = ShaderTraits{}, .views = {{}, {}}});
    const struct {
        u32 interface;
        std::size_t bytes, views;
        bool hasMesh;
    } cases[] = {{ddi::Interface2, 160, 0},  {ddi::Interface10, 176, 0}, {ddi::Interface20, 176, 0},
                 {ddi::Interface30, 200, 2}, {ddi::Interface60, 200, 2}, {ddi::Interface70, 216, 2, true}};
    for (const auto& row : cases) {
        SCOPED_TRACE(row.interface);
        const sim::Device device(app->adapter, ddi::DdiVersion::Of(row.interface, 8));
        const sim::PrivateMemory pipeline;
        const ddi::OlderCreatePipelineStateArguments arguments{
            pipeline.Handle(), WithGarbageFrom(parts.Description(), row.bytes)};
        ASSERT_EQ(row.interface == ddi::Interface2
                      ? device.Call(slot::OldestCreatePipelineState, &arguments)
                      : device.Call(slot::CreatePipelineState, &arguments.description, pipeline.Handle(), 0),
                  S_OK);
        const PipelineCreateArgs& made = ObjectFromHandle<GraphicsPipelineState>(pipeline.Handle()).arguments;
        EXPECT_EQ(made.views.size(), row.views);
        EXPECT_EQ(made.HasMeshStages(), row.hasMesh);
        device.Call(slot::DestroyPipelineState, pipeline.Handle());
    }

    const auto expectZerosAfter = [this]<class State>(u32 interface, auto create, slot::DestroySlot destroy,
                                                      const State& given, std::size_t end) {
        const sim::Device device(app->adapter, ddi::DdiVersion::Of(interface, 8));
        const sim::PrivateMemory state;
        const auto description = WithGarbageFrom(given.description, end - sizeof(u32));
        device.Call(create, &description, state.Handle());
        const Words words = WordsOf(ObjectFromHandle<State>(state.Handle()).description);
        const std::size_t count = end / sizeof(u32);
        EXPECT_NE(words[count - 1], 0u);
        EXPECT_THAT(Words(words.begin() + count, words.end()), testing::Each(0u));
        device.Call(destroy, state.Handle());
    };
    expectZerosAfter(ddi::Interface2, slot::CreateBlendState, slot::DestroyBlendState, BlendState({}), 328);
    expectZerosAfter(ddi::Interface2, slot::CreateRasterizerState, slot::DestroyRasterizerState,
                     RasterizerState({}), 48);
    expectZerosAfter(ddi::Interface2, slot::CreateDepthStencilState, slot::DestroyDepthStencilState,
                     DepthStencilState({}), 60);
    expectZerosAfter(ddi::Interface10, slot::CreateDepthStencilState, slot::DestroyDepthStencilState,
                     DepthStencilState({}), 80);
}

TEST_F(GraphicsCreationTest, StreamOutputIsDeclaredInOlderInterfacesToo) {
    const sim::RootSignature signature(app->device, Signature);
    const Words code = sim::CodeOf({5});
    const ddi::StreamOutputEntry entry{1, 2, 3, 4};
    const u32 stride = 16;
    const ddi::StreamOutputDeclaration declaration{&entry, 1, &stride, 1, 1};
    for (const u32 interface : {ddi::Interface2, ddi::Interface10}) {
        const sim::Device device(app->adapter, ddi::DdiVersion::Of(interface, 8));
        const sim::PrivateMemory shader;
        const ddi::OldestCreateStreamOutputShaderArguments oldest{code.data(), signature.Handle(),
                                                                  declaration};
        const ddi::OlderCreateStreamOutputShaderArguments older{{signature.Handle(), code.data()},
                                                                declaration};
        EXPECT_EQ(device.Call(slot::CalcPrivateGeometryShaderWithStreamOutputSize, &older),
                  sizeof(HandleRecord));
        if (interface == ddi::Interface2) {
            device.Call(slot::OldestCreateGeometryShaderWithStreamOutput, &oldest, shader.Handle(), 0, 0);
        } else {
            device.Call(slot::OlderCreateGeometryShaderWithStreamOutput, &older, shader.Handle());
        }
        const StageSource& made = ObjectFromHandle<GraphicsShader>(shader.Handle()).source;
        EXPECT_EQ(made.bytecodeHash, sim::CodeHashOf({5}));
        EXPECT_THAT((Words{made.streamOutput->declarationEntries.at(0).outputRegister,
                           made.streamOutput->bufferStrides.at(0), made.streamOutput->rasterizedStream}),
                    ElementsAre(3, 16, 1));
        device.Call(slot::DestroyShader, shader.Handle());
    }
}

TEST_F(GraphicsCreationTest, RefusesWhatCannotBeAPipeline) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsParts parts(app->device, signature, {});
    using Change = void(ddi::PipelineStateDescription&);
    for (Change* change : std::initializer_list<Change*>{
             [](auto& d) { std::swap(d.vertexShader, d.pixelShader); }, [](auto& d) { d.targetCount = 9; },
             [](auto& d) { d.viewInstancing = {2, nullptr}; }}) {
        ddi::PipelineStateDescription description = parts.Description();
        change(description);
        EXPECT_EQ(sim::PipelineState(app->device, description).Result(), E_INVALIDARG);
    }
    const sim::PrivateMemory state;
    app->device.Call(slot::CreateBlendState, nullptr, state.Handle());
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    EXPECT_EQ(state.Handle()->object, nullptr);
}

TEST_F(GraphicsCreationTest, SampleCountsAreForcedAsForResources) {
    const struct {
        u32 forced;
        bool isReplacedByPass;
        u32 asked, drawn;
    } cases[] = {{0, false, 4, 4}, {8, false, 4, 8}, {8, false, 1, 1},
                 {3, false, 4, 4}, {1, false, 4, 1}, {8, true, 4, 1}};
    for (const auto& row : cases) {
        sim::ForceSampleCount(row.forced);
        StartOn();
        ObjectFromHandle<Device>(app->device.Handle()).passes.replacesMultisampling = row.isReplacedByPass;
        const PipelineBlocks blocks = BlocksOf(app->device, {.samples = {row.asked, 0}});
        EXPECT_EQ(1u << blocks.multisample.Get(CmdMultisample::Samples), row.drawn)
            << "case " << &row - cases;
        EXPECT_EQ(u32{sim::Compiler().last.graphics.sampleCount}, row.drawn);
    }
}

TEST_F(GraphicsCreationTest, KnowsWhenTheOrderOfDrawsDoesNotMatter) {
    ChangePrograms<&siblings::ShaderCompilerEntryTable::CompileVsStage, siblings::CompiledVsProgram>(
        [](auto& program) { program.allowsAnyOrder = 1; });
    const sim::RootSignature signature(app->device, Signature);
    const auto isAdditive = [&](const GraphicsDescription& description) {
        return DriverObject(sim::GraphicsPipeline(app->device, signature, description)).blendsAdditively;
    };
    const ddi::BlendDescription adding{.targets = {{1, 0, 2, 2, 1, 2, 2, 1, 0, 15}}};
    EXPECT_FALSE(isAdditive({}));
    EXPECT_TRUE(isAdditive({.blend = adding}));
    EXPECT_FALSE(isAdditive({.blend = adding, .depthStencilFormat = ddi::Format::D32_FLOAT}))
        << "depth is written";
}

// Creates pipelines with all stages, and their twins. Repeats what has failed, as an application would.
class GraphicsFailureTest : public PipelineTest {
  protected:
    void CreatePipelines() {
        runtime.shaderCache.clear();
        runtime.background = sim::Runtime::Background::RunAtOnce;
        ProvideShaderCache(app->device);
        app->device.SetBackgroundProcessingMode(0);
        const sim::RootSignature signature(app->device, Signature);
        if (signature.Result() != S_OK) return;
        GraphicsDescription all = AllStages();
        all.vertex = {.readsDriverConstants = 1, .scratchBytes = 1024};
        all.streamOutput = {{{}}, {4}};
        all.elements.emplace(1);
        all.views.resize(2);
        for (const GraphicsDescription& description : {all, MeshStages()}) {
            if (!TryToCreate(signature, description)) {
                EXPECT_TRUE(TryToCreate(signature, description));
            }
        }
    }

    bool TryToCreate(const sim::RootSignature& signature, const GraphicsDescription& description) {
        const sim::GraphicsPipeline pipeline(app->device, signature, description);
        std::vector<HRESULT> failures = Errors();
        if (!failures.empty()) {
            EXPECT_EQ(pipeline.Result(), E_INVALIDARG) << "a part is missing";
        } else if (pipeline.Result() != S_OK) {
            failures.push_back(pipeline.Result());
        }
        EXPECT_THAT(failures, testing::Each(testing::AnyOf(E_OUTOFMEMORY, E_FAIL)));
        if (failures.empty()) {
            EXPECT_TRUE(static_cast<const GraphicsPipelineState&>(DriverObject(pipeline).TwinOrSelf())
                            .Has(Stage::Pixel));
        }
        return failures.empty();
    }
};

TEST_F(GraphicsFailureTest, OfTheRuntimeLeavesNothing) {
    FailEachCallback([this] { CreatePipelines(); });
}

TEST_F(GraphicsFailureTest, OfTheDriversOwnMemoryLeavesNothing) {
    FailEachAllocation([this] { CreatePipelines(); });
}

TEST_F(GraphicsFailureTest, OfTheCompilerModuleLeavesNothing) {
    const sim::FailureKind kind = sim::FailingCalls("call of the compiler", sim::Compiler());
    const u64 calls = sim::FailEachInTurn(kind, [&](u64 n) {
        StartOn();
        kind.begin(n);
        CreatePipelines();
        Stop();
        EXPECT_EQ(sim::Compiler().Problems(), "");
        return kind.end();
    });
    EXPECT_GT(calls, 30u);
}

}  // namespace
}  // namespace state_test
