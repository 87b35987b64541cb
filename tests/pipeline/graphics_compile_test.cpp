#include <thread>

#include "pipeline/root_signature.h"
#include "platform/control.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

using ddi::Format;
using testing::ElementsAre;
using Entries = siblings::ShaderCompilerEntryTable;
using Change = void(GraphicsDescription&);

// A letter for each compile since the last call: link, pixel, geometry, domain, hull, vertex, whole pipeline.
std::string TakeCompiles() {
    const std::pair<unsigned, char> stages[] = {
        {sim::CompilerSlot<&Entries::CompilePreGsLinkStage>(), 'l'},
        {sim::CompilerSlot<&Entries::CompilePsStage>(), 'p'},
        {sim::CompilerSlot<&Entries::CompileGsStage>(), 'g'},
        {sim::CompilerSlot<&Entries::CompileDsStage>(), 'd'},
        {sim::CompilerSlot<&Entries::CompileHsStage>(), 'h'},
        {sim::CompilerSlot<&Entries::CompileVsStage>(), 'v'},
        {sim::CompilerSlot<&Entries::CompileGraphicsPipeline>(), 'w'}};
    std::string letters;
    for (const auto& [slot, letter] : stages) letters.append(sim::Compiler().calls[slot].exchange(0), letter);
    return letters;
}

class GraphicsCompileTest : public PipelineTest {
  protected:
    std::string CompilesOf(const GraphicsDescription& description) {
        BlocksOf(app->device, description);
        return TakeCompiles();
    }
    // Starts with the runtime's cache as the last process has left it.
    void StartNextProcess() {
        StartOn();
        ProvideShaderCache(app->device);
    }
};
using GraphicsCompileThreads = GraphicsCompileTest;

TEST_F(GraphicsCompileTest, AStageIsCompiledAgainOnlyForWhatItDependsOn) {
    const struct {
        const char* name;
        Change* change;
        const char* compiles;
    } cases[] = {
        {"nothing", [](auto&) {}, ""},
        {"culling", [](auto& d) { d.rasterizer->cullMode = ddi::CullMode::None; }, ""},
        {"the depth test", [](auto& d) { d.depthStencil->depthFunction = ddi::Comparison::Greater; }, ""},
        {"the input layout", [](auto& d) { d.elements.emplace(2); }, ""},
        {"a format with the same channels", [](auto& d) { d.targets = {Format::R16G16B16A16_FLOAT}; }, ""},
        {"blending without an effect", [](auto& d) { d.blend->targets[0].blendEnable = 1; }, ""},
        {"a format with fewer channels", [](auto& d) { d.targets = {Format::R32_FLOAT}; }, "p"},
        {"samples", [](auto& d) { d.samples.count = 4; }, "p"},
        {"alpha to coverage", [](auto& d) { d.blend->alphaToCoverage = 1; }, "p"},
        {"the pixel shader", [](auto& d) { d.pixel->name = 9; }, "p"},
        {"what it reads", [](auto& d) { d.pixel->inputs = 3; }, "pg"},
        {"what the geometry shader reads", [](auto& d) { d.geometry->inputs = 3; }, "lpgd"},
        {"what the domain shader reads", [](auto& d) { d.domain->inputs = 3; }, "dh"},
        {"what the hull shader reads", [](auto& d) { d.hull->inputs = 3; }, "hv"},
        {"views", [](auto& d) { d.views.resize(2); }, "gdv"},
        {"stream output", [](auto& d) { d.streamOutput = {{{}}, {4}}; }, "lg"},
    };
    EXPECT_EQ(CompilesOf(AllStages()), "lpgdhv");
    for (const auto& row : cases) {
        GraphicsDescription description = AllStages();
        row.change(description);
        EXPECT_EQ(CompilesOf(description), row.compiles) << row.name;
    }
    const ddi::RootSignatureDescription fewer{1, Parameters, 0, nullptr, 0};
    const sim::RootSignature signature(app->device, fewer);
    const sim::GraphicsPipeline pipeline(app->device, signature);
    EXPECT_EQ(TakeCompiles(), "pv") << "another root signature";
}

TEST_F(GraphicsCompileTest, TheNextProcessCompilesNothing) {
    for (const auto& [description, compiles] : {std::pair(AllStages(), "lpgdhv"), {MeshStages(), "w"}}) {
        StartNextProcess();
        const Words shares = WordsOf(BlocksOf(app->device, description).stageData);
        EXPECT_EQ(TakeCompiles(), compiles);
        StartNextProcess();
        const sim::RootSignature signature(app->device, Signature);
        const sim::GraphicsPipeline pipeline(app->device, signature, description);
        EXPECT_EQ(TakeCompiles(), "");
        EXPECT_EQ(WordsOf(DriverObject(pipeline).blocks.stageData), shares);
        const auto codeOf = [](const auto& stage) {
            return base::Load<sim::KernelMark>(stage->Compiled().kernels[0].data).code;
        };
        EXPECT_EQ(codeOf(DriverObject(pipeline).programs.pixel), sim::CodeHashOf(*description.pixel));
        if (!description.mesh) continue;
        EXPECT_EQ(codeOf(DriverObject(pipeline).programs.mesh), sim::CodeHashOf(*description.mesh));
        EXPECT_EQ(codeOf(DriverObject(pipeline).programs.amplification),
                  sim::CodeHashOf(*description.amplification));
    }
}

// The user changes the scale in the control panel and starts the application again.
TEST_F(GraphicsCompileTest, TheNextProcessCompilesTheHullShaderForAnotherScale) {
    const auto compilesAt = [&](u32 percentage) {
        const std::array<u32, 11> words{0, 0, 1, 1, 0, 0, 0, 0, 0, 0, percentage};
        const auto bytes = std::bit_cast<std::array<u8, sizeof words>>(words);
        platform::control::SetRegistryValue(
            platform::RegistryRoot::LocalMachine, "Software\\Orvex\\Display\\vrdxtun\\3D",
            {"global", platform::RegistryType::Binary, {bytes.begin(), bytes.end()}});
        StartNextProcess();
        return CompilesOf(AllStages());
    };
    EXPECT_EQ(compilesAt(50), "lpgdhv");
    EXPECT_EQ(f32{sim::Compiler().last.graphics.scale}, 0.5f);
    EXPECT_EQ(compilesAt(75), "h");
    EXPECT_EQ(compilesAt(100), "h");
    EXPECT_EQ(compilesAt(150), "h");
    EXPECT_EQ(compilesAt(50), "");
}

TEST_F(GraphicsCompileTest, AMeshPipelineIsCompiledAgainForWhatItsKeyHas) {
    StartNextProcess();
    EXPECT_EQ(CompilesOf(MeshStages()), "w");
    for (Change* change : std::initializer_list<Change*>{
             [](auto& d) { d.mesh->name = 9; }, [](auto& d) { d.amplification.reset(); },
             [](auto& d) { d.pixel->name = 9; }, [](auto& d) { d.samples.count = 2; },
             [](auto& d) { d.depthStencil->stencilEnable = 1; },
             [](auto& d) { d.blend->targets[0].writeMask = 1; }, [](auto& d) { d.views.resize(1); }}) {
        GraphicsDescription description = MeshStages();
        change(description);
        EXPECT_EQ(CompilesOf(description), "w");
        EXPECT_EQ(CompilesOf(description), "");
    }
}

TEST_F(GraphicsCompileTest, ADamagedCacheValueMeansACompileAtWorst) {
    const ShaderTraits demanding{.inputs = 5, .readsDriverConstants = 1};
    const GraphicsDescription description{
        .vertex = demanding, .pixel = demanding, .elements = {{{.slot = 1}}}, .views = {{}}};
    StartNextProcess();
    CompilesOf(description);
    const auto whole = runtime.shaderCache;
    const auto createFromCache = [&] {
        const sim::Device device(app->adapter);
        ProvideShaderCache(device);
        const BRIVO::PipelineBlocks blocks = BlocksOf(device, description);
        EXPECT_EQ(blocks.vertexShader.dwords[0], 0x78100007u);
        EXPECT_EQ(blocks.attributeSetup.dwords[0], 0x781F0004u);
    };
    for (const auto& [key, value] : whole) {
        runtime.shaderCache[key].assign(value.size(), 0);
        createFromCache();
        EXPECT_EQ(TakeCompiles().size(), 1u) << "all zeros";
        for (std::size_t i = 0; i < value.size() && !HasFailure(); i += 2) {
            SCOPED_TRACE(i);
            runtime.shaderCache = whole;
            runtime.shaderCache[key][i] ^= 0xFF;
            createFromCache();
        }
        runtime.shaderCache = whole;
        TakeCompiles();
    }
}

TEST_F(GraphicsCompileTest, TheCompilerIsToldOfTheFixedFunctions) {
    StartOn(sim::FrontEnd().With(sim::Switch::ConservativeCullRule));
    const struct {
        const char* name;
        Change* change;
        u32 flags;
    } cases[] = {
        {"plain", [](auto&) {}, 0x108FE8},
        {"conservative", [](auto& d) { d.rasterizer->conservative = 1; }, 0x108FEA},
        {"alpha to coverage", [](auto& d) { d.blend->alphaToCoverage = 1; }, 0x108FEC},
        {"two sources", [](auto& d) { d.blend->targets[0].blendEnable = 1, d.blend->targets[0].source = 16; },
         0x108000},
        {"a masked target", [](auto& d) { d.blend->targets[2].writeMask = 7; }, 0x108FA8},
        {"a sample left out", [](auto& d) { d.samples.count = 4, d.sampleMask = 7; }, 0x100FE8},
        {"stencil", [](auto& d) { d.depthStencil->stencilEnable = 1; }, 0x109FE8},
        {"only stencil", [](auto& d) { d.depthStencil->stencilEnable = 1, d.targets = {}; }, 0x119FE8},
        {"stream output", [](auto& d) { d.streamOutput.emplace(); }, 0x308FE8},
    };
    const auto& inputs = sim::Compiler().last.graphics;
    u32 name = 100;
    for (const auto& row : cases) {
        GraphicsDescription description{.vertex = ShaderTraits{++name}};
        row.change(description);
        CompilesOf(description);
        EXPECT_EQ(u32{inputs.flags}, row.flags) << row.name;
    }
    EXPECT_THAT((Words{inputs.words2034[7], inputs.word2098, inputs.outputChannels[0], inputs.topologyType}),
                ElementsAre(15, 384, 15, 3));
    EXPECT_EQ(f32{inputs.scale}, 1);

    GraphicsDescription mesh = MeshStages();
    mesh.depthStencil->stencilEnable = 1, mesh.depthStencil->stencilReadMask = 0x12,
    mesh.depthStencil->back.function = 3;
    mesh.targets = {}, mesh.samples.count = 4, mesh.sampleMask = 0x55;
    CompilesOf(mesh);
    const auto& linked = sim::Compiler().last.linked;
    EXPECT_THAT(
        (Words{linked.common.flags, linked.stencilReadMask, linked.stencilFaces[1].function,
               linked.sampleCount, linked.targetlessSampleCount, sim::Compiler().last.pipeline.sampleMask}),
        ElementsAre(0x101FE8, 0x12, 3, 4, 4, 0x55));
}

// Few fields have their default values. The record is read at the offsets that the module uses.
TEST_F(GraphicsCompileTest, TheCompilerIsGivenTheWholeDescription) {
    GraphicsDescription all = AllStages();
    all.blend = {{.independentBlend = 1,
                  .targets = {{1, 0, 5, 6, 1, 5, 6, 1, 3, 15}, {1, 0, 6, 5, 1, 6, 5, 1, 4, 15}}}};
    all.rasterizer = {{2, 3, 1, -4, 0.5f, 1.5f, 1, 1, 1, 1, 0, 1}};
    all.depthStencil = {{1, 1, 3, 1, 1, 1, 0x12, 0x34, {2, 3, 4, 5}, {6, 7, 8, 2}}};
    all.topologyType = 4;
    all.targets = {Format::R8G8B8A8_UNORM, Format::R16G16B16A16_FLOAT};
    all.samples = {4, 1};
    all.sampleMask = 5;
    all.views = {{1, 2}, {3, 4}};
    all.viewFlags = ddi::ViewInstancing::Masking;
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature, all);

    const u8* record = reinterpret_cast<const u8*>(&sim::Compiler().last.graphics);
    const auto expectAt = [record](u32 offset, const auto& given, std::size_t bytes) {
        EXPECT_EQ(std::memcmp(record + offset, &given, bytes), 0) << "at " << offset;
    };
    const auto expectWords = [&](u32 offset, const Words& words) {
        expectAt(offset, words[0], words.size() * sizeof(u32));
    };
    expectAt(0, *all.rasterizer, 48);
    expectWords(64, {0, 1});
    for (u32 i = 0; i < 2; ++i) expectAt(72 + 40 * i, all.blend->targets[i], 37);
    expectAt(408, *all.depthStencil, 26);
    expectAt(436, all.depthStencil->front, 32);
    expectWords(496, {4, 2, 28, 10});
    expectWords(1340, {2});
    expectAt(1356, all.viewFlags, 4);
    EXPECT_EQ(std::memcmp(base::Load<const void*>(record, 1348), all.views.data(), 16), 0);
    expectWords(1364, {4, 1, 5});
    expectWords(1376, {0x0F0F});
    expectWords(2066, {1, 2, 0});
    EXPECT_EQ(base::Load<const void*>(record, 2026),
              &BRIVO::ObjectFromHandle<BRIVO::RootSignature>(signature.Handle()).Layout());
}

TEST_F(GraphicsCompileThreads, ThatNeedTheSameStagesCompileThemOnce) {
    std::vector<std::jthread> threads;
    for (int i = 0; i < 8; ++i) {
        threads.emplace_back([&] {
            for (u32 name = 10; name < 14; ++name) BlocksOf(app->device, {.vertex = ShaderTraits{name}});
        });
    }
    threads.clear();
    EXPECT_EQ(TakeCompiles(), "pvvvv");
}

}  // namespace
}  // namespace state_test
