#include "tests/pipeline/library_test.h"

#include "ddi/object_types.h"
#include "pipeline/compute_pipeline_state.h"

namespace state_test {
namespace {

using BRIVO::BuildMode;
using BRIVO::HandleRecord;
using testing::ElementsAre;
using testing::IsEmpty;

class LibraryTest : public PipelineTest {
  protected:
    // Returns a draw with the pipeline state, without the addresses of kernels and of their data: these may
    // differ between equal pipeline states.
    sim::Draw DrawWith(const sim::Scene& scene, HandleRecord* pipeline, const GraphicsDescription& traits) {
        const sim::CommandList list = NewList();
        scene.Bind(list);
        list.Call(slot::SetPipelineState, pipeline);
        list.Call(slot::IaSetTopology, traits.hull ? OnePointPatches : ddi::PrimitiveTopology::TriangleList);
        list.Call(slot::DrawInstanced, 3, 1, 0, 0);
        sim::Draw draw = ApplicationTest::Run(list).draws.at(0);
        auto inputs = std::make_shared<sim::DrawInputs>(*draw.inputs);
        const struct {
            const std::optional<ShaderTraits>& traits;
            const char* command;
            std::vector<u32> kernelDwords;
        } stages[] = {{traits.vertex, "CmdVertexShader", {1}},
                      {traits.hull, "CmdHullShader", {3}},
                      {traits.domain, "CmdDomainShader", {1, 9}},
                      {traits.geometry, "CmdGeometryShader", {1}},
                      {traits.pixel, "CmdPixelShader", {1, 8, 10}}};
        for (u32 i = 0; i < std::size(stages); ++i) {
            for (const u32 dword : stages[i].kernelDwords)
                inputs->commands.at(stages[i].command).at(dword) = 0;
            if (!stages[i].traits || stages[i].traits->readsDriverConstants == 0) continue;
            u8* address = &inputs->stages[i].constants[2].at(offsetof(sim::DriverConstants, dataAddress));
            base::Store<u64>(address, 0, Load<u64>(base::Load<u64>(address)));
        }
        draw.inputs = inputs;
        return draw;
    }

    // Returns the kernel of a dispatch with the pipeline state, how it is started, and its constants.
    auto DispatchWith(const sim::RootSignature& signature, HandleRecord* pipeline) {
        const Recorder recorder(*app);
        recorder.List().Call(slot::SetPipelineState, pipeline);
        recorder.SetSignature(signature);
        recorder.SetConstant(77);
        recorder.Dispatch(2, 3, 4);
        const sim::Dispatch& dispatch = Run(recorder).at(0);
        Words constants;
        for (u32 offset = 0; offset < dispatch.indirectDataSize; offset += sizeof(u32))
            constants.push_back(ConstantOf(dispatch, offset));
        constants.resize(ConstantWordsInUse(pipeline));
        return std::tuple(WordsOf(KernelOf(dispatch)),
                          Words(dispatch.descriptor.begin() + 1, dispatch.descriptor.end()), constants);
    }
    static u32 ConstantWordsInUse(const HandleRecord* pipeline) {
        return BRIVO::ObjectFromHandle<BRIVO::ComputePipelineState>(pipeline).constants.size / sizeof(u32);
    }

    static constexpr u32 OnePointPatches = 33;
};

TEST_F(LibraryTest, ItsGraphicsPipelinesDrawAsTheOriginalsWithoutTheCompiler) {
    std::vector<GraphicsDescription> descriptions = sim::VariedPipelines();
    descriptions.emplace_back(sim::Scene::Description()).streamOutput.emplace();  // with no entries
    for (const u32 backgroundMode : {0, 2}) {  // quick programs, and final ones
        Bytes serialized;
        StartOn();
        {
            app->device.SetBackgroundProcessingMode(backgroundMode);
            const sim::Scene scene(*app);
            const sim::PipelineLibrary library(app->device);
            for (u32 i = 0; i < descriptions.size(); ++i)
                EXPECT_EQ(
                    library.Add(sim::GraphicsPipeline(app->device, scene.signature, descriptions[i]), i),
                    S_OK);
            serialized = library.Serialize();
        }
        StartOn();
        app->device.SetBackgroundProcessingMode(backgroundMode);
        const sim::Scene scene(*app);
        const sim::PipelineLibrary library(app->device, serialized);
        for (u32 i = 0; i < descriptions.size(); ++i) {
            SCOPED_TRACE(testing::Message() << "pipeline " << i << " in mode " << backgroundMode);
            const sim::GraphicsParts parts(app->device, scene.signature, descriptions[i]);
            const unsigned calls = CompilerCalls();
            const sim::PipelineState loaded = library.Load(parts.Description(), i);
            ASSERT_EQ(loaded.Result(), S_OK);
            EXPECT_EQ(CompilerCalls(), calls);
            const sim::PipelineState original(app->device, parts.Description());
            EXPECT_THAT(sim::Differences(DrawWith(scene, loaded.Handle(), descriptions[i]),
                                         DrawWith(scene, original.Handle(), descriptions[i])),
                        IsEmpty());
            EXPECT_EQ(DriverObject(loaded).hasCenteredSamples, DriverObject(original).hasCenteredSamples);
        }
        runtime.DiscardBackgroundWork();
    }
}

TEST_F(LibraryTest, AComputeProgramIsLoadedWithThePipelineStateOrWithItsShader) {
    const Bytes serialized = TwoKinds(app->device).Serialized();
    StartOn();
    const TwoKinds parts(app->device);
    const sim::PipelineLibrary library(app->device, serialized);
    const unsigned calls = CompilerCalls();
    const sim::PipelineState loaded = library.Load(parts.Description(TwoKinds::Compute), TwoKinds::Compute);
    const sim::Shader shader(app->device, parts.signature, {1}, {library.Handle(), TwoKinds::Compute});
    const sim::PipelineState ofShader(app->device, parts.signature, shader);
    EXPECT_EQ(CompilerCalls(), calls);

    const sim::PipelineState original(app->device, parts.Description(TwoKinds::Compute));
    const auto expected = DispatchWith(parts.signature, original.Handle());
    EXPECT_EQ(DispatchWith(parts.signature, loaded.Handle()), expected);
    EXPECT_EQ(DispatchWith(parts.signature, ofShader.Handle()), expected);

    for (const u32 withoutProgram : {u32{TwoKinds::Graphics}, 2u}) {
        const sim::Shader other(app->device, parts.signature, {2}, {library.Handle(), withoutProgram});
        const sim::PipelineState compiled(app->device, parts.signature, other);
        const Words mark = std::get<0>(DispatchWith(parts.signature, compiled.Handle()));
        EXPECT_EQ(base::Load<sim::KernelMark>(mark.data()).code, other.CodeHash());
    }
}

TEST_F(LibraryTest, QuickProgramsAreReplacedByFinalOnes) {
    app->device.SetBackgroundProcessingMode(0);
    const Bytes serialized = TwoKinds(app->device).Serialized();
    for (const u32 index : {TwoKinds::Compute, TwoKinds::Graphics}) {
        for (const u32 expected : {BuildMode::Quick, BuildMode::Final}) {  // the second time, from the cache
            StartOn();
            ProvideShaderCache(app->device);
            app->device.SetBackgroundProcessingMode(0);
            const TwoKinds parts(app->device);
            const sim::PipelineLibrary library(app->device, serialized);
            const sim::PipelineState loaded = library.Load(parts.Description(index), index);
            const auto& inside = BRIVO::ObjectFromHandle<BRIVO::PipelineState>(loaded.Handle());
            EXPECT_EQ(inside.TwinOrSelf().CurrentBuildMode(), expected);
            runtime.RunBackgroundWork();
            EXPECT_EQ(inside.TwinOrSelf().CurrentBuildMode(), BuildMode::Final);
        }
    }
}

TEST_F(LibraryTest, HasTheLayoutThatFilesRelyOn) {
    EXPECT_EQ(sim::PipelineLibrary(app->device).Serialize(), Bytes(4));

    app->device.SetBackgroundProcessingMode(0);
    const TwoKinds parts(app->device);
    const Bytes library = parts.Serialized();
    const u8 *compute = &library[36], *graphics = &library.at(BlobAt(library, TwoKinds::Graphics));
    EXPECT_EQ(base::Load<u32>(library.data()), 2u);
    EXPECT_EQ(BlobAt(library, TwoKinds::Compute), 36u);
    const struct {
        const u8* blob;
        u32 offset, value;
    } fields[] = {
        {compute, 0, 1},      {compute, 264, 3},    {compute, 272, 344},  {compute, 304, 32},
        {graphics, 0, 0},     {graphics, 4, 3},     {graphics, 8, 1},     {graphics, 12, 1},
        {graphics, 20, ~0u},  {graphics, 32, 28},   {graphics, 88, 344},  {graphics, 96, 420},
        {graphics, 104, 524}, {graphics, 112, 552}, {graphics, 120, 552}, {graphics, 128, 585},
        {graphics, 228, 12},  {graphics, 236, 1},   {graphics, 264, 3},   {graphics, 420, 0x78120002}};
    for (const auto& field : fields)
        EXPECT_EQ(base::Load<u32>(field.blob, field.offset), field.value) << "field " << &field - fields;

    // The last program ends where the library does.
    const u8* pixel = graphics + base::Load<u64>(graphics, 160);
    EXPECT_EQ(pixel + 592 + base::Load<u32>(pixel, 225), library.data() + library.size());
}

// Other readers of a library use these sizes, flags and commands. The driver itself computes them again.
TEST_F(LibraryTest, RecordsTheSizesAndFlagsOfItsPrograms) {
    sim::Compiler().onProgram = [](unsigned slot, void* program) {
        if (slot == sim::CompilerSlot<&siblings::ShaderCompilerEntryTable::CompileCsProgram>())
            static_cast<siblings::CompiledCsProgram*>(program)->tail.dispatchMode =
                siblings::ProgramTail::SwapsGroupCounts;
    };
    const TwoKinds parts(app->device);
    const Bytes kinds = parts.Serialized();
    const u8* compute = &kinds[BlobAt(kinds, TwoKinds::Compute)];
    EXPECT_EQ(base::Load<u64>(compute, 280), base::Load<u32>(compute, 344 + 265) + 512u);
    EXPECT_EQ(compute[328], 1);

    const GraphicsDescription description{
        .vertex = {{.name = 1, .readsDriverConstants = 1}},
        .geometry = {{.name = 5}},
        .pixel = {{.name = 2, .widths = 24}},
        .streamOutput = {{{{0, 0, 1, 0xF}}, {32}}},
    };
    const sim::GraphicsPipeline pipeline(app->device, parts.signature, description);
    const sim::PipelineLibrary library(app->device);
    library.Add(pipeline, 0);
    const Bytes serialized = library.Serialize();
    const u8* blob = &serialized[BlobAt(serialized, 0)];
    const auto program = [&](u32 stage) { return blob + base::Load<u64>(blob, 128 + 8 * stage); };
    u64 instructionBytes = 0;
    for (const auto& [stage, kernelSize] : {std::pair(0, 189), {3, 1241}, {4, 225}, {4, 249}})
        instructionBytes =
            base::AlignUp(instructionBytes, 64) + base::Load<u32>(program(stage), kernelSize) + 512;
    EXPECT_EQ(base::Load<u64>(blob, 192), instructionBytes);
    EXPECT_EQ(base::Load<u64>(blob, 200), sizeof(u64)) << "the data of the vertex program";
    EXPECT_EQ(blob[224], 0);

    const BRIVO::PipelineBlocks& blocks = DriverObject(pipeline).blocks;
    for (u32 stage = 0; stage < 4; ++stage)
        EXPECT_EQ(base::Load<u64>(program(stage)), base::Load<u64>(&blocks.stageData[stage])) << stage;
    const u8* geometry = program(3);
    EXPECT_EQ(std::memcmp(geometry + 177, &blocks.streamOut, sizeof blocks.streamOut), 0);
    EXPECT_EQ(std::memcmp(geometry + 197, blocks.streamOutDeclarations.data(), 5 * sizeof(u32)), 0);
    EXPECT_EQ(geometry[1251], 1);
    EXPECT_EQ(base::Load<u32>(geometry, 1252), 1u);
}

TEST_F(LibraryTest, KeepsItsEntriesAndTakesMore) {
    const TwoKinds parts(app->device);
    const Bytes first = parts.Serialized();
    const sim::PipelineLibrary library(app->device, first);
    const sim::PipelineState compute = library.Load(parts.Description(TwoKinds::Compute), TwoKinds::Compute);
    EXPECT_EQ(library.Add(compute, TwoKinds::Graphics), S_OK) << "the index is in use";
    EXPECT_EQ(library.Serialize(), first);

    EXPECT_EQ(library.Add(compute, 3), S_OK);
    EXPECT_THAT(library.Serialize(), IsEmpty()) << "index 2 is missing";
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    EXPECT_EQ(library.Load({.vertexShader = parts.compute.Handle()}, 2).Result(), E_INVALIDARG);
    EXPECT_EQ(library.Load(parts.Description(TwoKinds::Graphics), 2).Result(), S_OK)
        << "adds the new pipeline state";
    EXPECT_EQ(library.Add(compute, 2), S_OK);
    const Bytes second = library.Serialize();
    EXPECT_EQ(library.Load(parts.Description(TwoKinds::Compute), 3).Result(), S_OK)
        << "an added entry has no blob yet";

    const sim::PipelineLibrary grown(app->device, second);
    const unsigned calls = CompilerCalls();
    u32 index = 0;
    for (const u32 kind : {TwoKinds::Compute, TwoKinds::Graphics, TwoKinds::Graphics, TwoKinds::Compute}) {
        EXPECT_EQ(grown.Load(parts.Description(kind), index).Result(), S_OK) << index;
        EXPECT_EQ(grown.Load(parts.Description(1 - kind), index++).Result(), E_INVALIDARG)
            << "the other kind";
    }
    EXPECT_EQ(CompilerCalls(), calls);
}

TEST_F(LibraryTest, CompilesIfTheEntryCannotBeUsed) {
    const struct {
        GraphicsDescription description;
        u32 forcedBefore, forcedNow;
        u32 samples;
    } cases[] = {{MeshStages(), 0, 0, 1},
                 {{.samples = {4, 0}}, 0, 1, 1},
                 {{.samples = {4, 0}}, 1, 0, 4},
                 {{.samples = {4, 0}}, 0, 8, 8}};
    for (const auto& row : cases) {
        SCOPED_TRACE(&row - cases);
        Bytes serialized;
        for (const u32 forced : {row.forcedBefore, row.forcedNow}) {
            sim::ForceSampleCount(forced);
            StartOn();
            const sim::RootSignature signature(app->device, Signature);
            const sim::GraphicsParts parts(app->device, signature, row.description);
            const sim::PipelineLibrary library(app->device, serialized);
            const sim::PipelineState pipeline = library.Load(parts.Description(), 0);
            ASSERT_EQ(pipeline.Result(), S_OK);
            if (serialized.empty()) {
                serialized = library.Serialize();
                continue;
            }
            EXPECT_EQ(1u << DriverObject(pipeline).blocks.multisample.Get(BRIVO::CmdMultisample::Samples),
                      row.samples);
            EXPECT_EQ(DriverObject(pipeline).programs.mesh != nullptr, row.description.mesh.has_value());
        }
    }
}

// Calls the oldest table's entries on a device of the newest interface, because tests can record only there.
TEST_F(LibraryTest, TheOldestInterfaceStoresAndLoadsSingleBlobs) {
    constexpr u32 Type = ddi::HandleType::PipelineState;
    const auto call = [&](auto slot, auto... arguments) {
        const sim::Device oldest(app->adapter, ddi::DdiVersion::Of(ddi::Interface2));
        return oldest.Entry(slot)(app->device.Handle(), arguments...);
    };
    const GraphicsDescription traits = TwoKinds::WithAllThatIsStored();
    for (const u32 kind : {TwoKinds::Compute, TwoKinds::Graphics}) {
        Bytes blob;
        {
            const TwoKinds parts(app->device);
            const sim::PipelineState pipeline(app->device, parts.Description(kind));
            std::size_t size;
            void* given;
            ASSERT_EQ(call(slot::GetPipelineStateCachedBlob, 0u, pipeline.Handle(), &size, &given), S_OK);
            blob.assign(static_cast<u8*>(given), static_cast<u8*>(given) + size);
            call(slot::FreePipelineStateCachedBlob, u64{size}, given);
        }
        StartOn();
        const sim::Scene scene(*app);
        const TwoKinds parts(app->device);
        const ddi::OlderCreatePipelineStateArguments arguments{.description = parts.Description(kind)};
        EXPECT_EQ(call(slot::CalcPrivateCachedPipelineStateSize, Type, nullptr, blob.data()), 24u);
        EXPECT_EQ(call(slot::CalcPrivateCachedPipelineStateSize, Type + 1, nullptr, blob.data()), 0u);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));

        const sim::PrivateMemory loaded;
        const auto create = [&](u32 type, const void* from) {
            return call(slot::CreatePipelineStateFromCachedBlob, type, &arguments, from, loaded.Handle());
        };
        EXPECT_EQ(create(Type + 1, blob.data()), E_INVALIDARG);
        EXPECT_EQ(create(Type, nullptr), E_INVALIDARG);
        sim::Compiler().onCall = [](unsigned) { ADD_FAILURE() << "the compiler is called"; };
        EXPECT_EQ(create(Type, blob.data()), S_OK);
        sim::Compiler().onCall = nullptr;
        std::ranges::fill(blob, 0xCD);

        const sim::PipelineState original(app->device, parts.Description(kind));
        if (kind == TwoKinds::Compute) {
            EXPECT_EQ(DispatchWith(parts.signature, loaded.Handle()),
                      DispatchWith(parts.signature, original.Handle()));
        } else {
            EXPECT_THAT(sim::Differences(DrawWith(scene, loaded.Handle(), traits),
                                         DrawWith(scene, original.Handle(), traits)),
                        IsEmpty());
        }
        app->device.Call(slot::DestroyPipelineState, loaded.Handle());
    }
}

}  // namespace
}  // namespace state_test
