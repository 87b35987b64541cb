#include "core/device.h"
#include "ddi/object_types.h"
#include "pipeline/stored_pipeline.h"
#include "sim/modules/instrumentation_control.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

using namespace BRIVO;
using sim::DriverConstants;
using sim::Switch;
using testing::ElementsAre;
using testing::ElementsAreArray;
using Entries = siblings::ShaderCompilerEntryTable;

// The commands that are written for the blocks of `set`.
Words Written(const sim::Device& device, const PipelineBlocks& next, BlockSet set,
              const PipelineBlocks* previous) {
    GpuPool pool(ObjectFromHandle<Device>(device.Handle()).memory, MemoryKind::Cpu);
    CommandBuffer buffer;
    buffer.Initialize(pool);
    const auto* begin = static_cast<const u32*>(buffer.Take(sizeof(u32))) + 1;
    EncodeTransitionBlocks(buffer, next, set, previous);
    return {begin, static_cast<const u32*>(buffer.Take(0))};
}

class GraphicsStageTest : public PipelineTest {
  protected:
    PipelineBlocks Blocks(const GraphicsDescription& description) const {
        return BlocksOf(app->device, description);
    }
    u64 InstructionBase() const {
        return ObjectFromHandle<Device>(app->device.Handle()).programs.Window().base;
    }

    // Expects that a command starts the kernel with these traits and this width.
    template <class Command>
    void ExpectKernel(const Command& command, u32 kernel, const ShaderTraits& traits, u32 width = 8) {
        const u64 address = InstructionBase() + command.Get(Command::Kernels[kernel]);
        EXPECT_EQ(Load<sim::KernelMark>(address).code, sim::CodeHashOf(traits));
        EXPECT_EQ(Load<u32>(address + sizeof(sim::KernelMark)), width);
    }
};

TEST_F(GraphicsStageTest, APipelineWithNothingHasTheDefaults) {
    constexpr auto None = std::nullopt;
    const PipelineBlocks blocks =
        Blocks({.vertex = None, .pixel = None, .blend = None, .rasterizer = None, .depthStencil = None});
    // clang-format off
    EXPECT_THAT(Written(app->device, blocks, BlockSet::All(), nullptr), ElementsAreArray<u32>({
        0x78490001, 0, 0,
        0x780C0200, 0,
        0x78100007, 0, 0, 0, 0, 0, 0x800, 0, 0x10000,
        0x784A0000, 0,
        0x78550003, ~0u, ~0u, ~0u, ~0u,
        0x680B0001,
        0x781B0007, 0, 0x20000000, 0, 0, 0, 0, 0x800, 0,
        0x781C0002, 0, 0x427C0000, 0x42800000,
        0x781D0009, 0, 0, 0, 0, 0, 0x800, 0x400, 0, 0, 0,
        0x78110008, 0, 0, 0, 0, 0, 0x20000, 0x408, 0, 0,
        0x781E0003, 0x02000000, 0, 0, 0,
        0x7820000A, 0, 0, 0x04000000, 0, 0, 0x00800002, 0, 0, 0, 0, 0,
        0x78140000, 0x80000280,
        0x784F0000, 0,
        0x781F0004, 0x820, 0, 0, ~0u, ~0u,
        0x78510009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,
        0x78300000, 0x08000740, 0x78310000, 0x26000000, 0x78320000, 0x26000000, 0x78330000, 0x26000000,
        0x78120002, 0x00040000, 0x40000001, 0x0003FFE0,
        0x78500003, 0x00210000, 0, 0, 0,
        0x78130002, 0, 0x00020000, 0x02004808,
        0x780D0000, 0,
        0x791C0007, 0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408, 0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC,
        0x78180000, 0xFFFF,
        0x784D0000, 0x01084280}));
    // clang-format on
    EXPECT_THAT(WordsOf(blocks.vertexElements, blocks.vertexElements.Size()),
                ElementsAre(0x78090001, 0x02000000, 0x22230000));
    EXPECT_THAT(WordsOf(blocks.depthStencil.command), ElementsAre(0x784E0002, 0, 0, 0));
    EXPECT_EQ(WordsOf(blocks.blendTable), Words(17));
}

TEST_F(GraphicsStageTest, OnlyWhatDiffersIsWritten) {
    const sim::RootSignature signature(app->device, Signature);
    const std::vector<ddi::InputElement> elements = {{.inputRegister = 0}, {.inputRegister = 1}};
    const sim::GraphicsPipeline first(app->device, signature, {.elements = elements});
    const auto headersAfterFirst = [&](const GraphicsDescription& description) {
        const sim::GraphicsPipeline second(app->device, signature, description);
        const BlockSet set = DriverObject(second).DiffStateGroups(DriverObject(first));
        EXPECT_EQ(DriverObject(second).DiffStateGroups(DriverObject(first)), set) << "the remembered result";
        const Words words =
            Written(app->device, DriverObject(second).blocks, set, &DriverObject(first).blocks);
        Words headers;
        for (std::size_t i = 0; i < words.size(); i += (words[i] & 0xFF) + 2) headers.push_back(words[i]);
        return headers;
    };
    EXPECT_THAT(headersAfterFirst({.elements = elements}), ElementsAre());
    EXPECT_THAT(headersAfterFirst({.elements = {{elements[0], {.stepRate = 2, .inputRegister = 1}}}}),
                ElementsAre(0x78490001));
    EXPECT_THAT(headersAfterFirst({.pixel = ShaderTraits{9}}), ElementsAre(0x7820000A));
    EXPECT_THAT(headersAfterFirst({.vertex = ShaderTraits{.entrySize = 3}}),
                ElementsAre(0x78100007, 0x78300000, 0x78310000, 0x78320000, 0x78330000));
    EXPECT_THAT(headersAfterFirst({.streamOutput = {{.entries = {{}}}}}),
                ElementsAre(0x781E0003, 0x79170003));
    EXPECT_THAT(headersAfterFirst({.streamOutput = {{.rasterizedStream = 1}}}), ElementsAre(0x781E0003));
}

TEST_F(GraphicsStageTest, EveryKernelIsAtTheAddressInItsCommand) {
    const GraphicsDescription description{.hull = ShaderTraits{3},
                                          .domain = ShaderTraits{.name = 4, .widths = 8 + 4},
                                          .geometry = ShaderTraits{5},
                                          .pixel = ShaderTraits{.widths = 8 + 16 + 32}};
    const sim::RootSignature signature(app->device, Signature);
    std::optional<sim::GraphicsPipeline> earlier(std::in_place, app->device, signature, description);
    const sim::GraphicsPipeline pipeline(app->device, signature, description);
    earlier.reset();
    const PipelineBlocks& blocks = DriverObject(pipeline).blocks;
    ExpectKernel(blocks.vertexShader, 0, *description.vertex);
    ExpectKernel(blocks.hullShader, 0, *description.hull);
    ExpectKernel(blocks.domainShader, 0, *description.domain);
    ExpectKernel(blocks.domainShader, 1, *description.domain, 4);
    ExpectKernel(blocks.geometryShader, 0, *description.geometry);
    ExpectKernel(blocks.pixelShader, 0, *description.pixel);
    ExpectKernel(blocks.pixelShader, 1, *description.pixel, 32);
    ExpectKernel(blocks.pixelShader, 2, *description.pixel, 16);

    // Debugging tools are told of each stage, and the GPU can read past the end of every kernel.
    ddi::DebugAddressRange ranges[6]{};
    u32 rangeCount = 6, allocationCount = 0;
    app->device.Call(slot::GetDebugAllocationInfo,
                     ddi::TypedHandle{pipeline.Handle(), ddi::HandleType::PipelineState}, &rangeCount, ranges,
                     &allocationCount, nullptr);
    ASSERT_EQ(rangeCount, 5u);
    EXPECT_EQ(ranges[0].start, InstructionBase() + blocks.vertexShader.Get(CmdVertexShader::Kernels[0]));
    EXPECT_GE(ranges[0].end - ranges[0].start,
              DriverObject(pipeline).programs.vertex->Compiled().kernels[0].count + 512);
}

TEST_F(GraphicsStageTest, AProgramIsPlacedAgainWhenItsMemoryWasFreed) {
    const sim::RootSignature signature(app->device, Signature);
    Blocks({});
    const sim::GraphicsPipeline other(app->device, signature,
                                      {.vertex = ShaderTraits{8}, .pixel = ShaderTraits{9}});
    const sim::GraphicsPipeline again(app->device, signature);
    ExpectKernel(DriverObject(again).blocks.vertexShader, 0, *GraphicsDescription{}.vertex);
    ExpectKernel(DriverObject(other).blocks.vertexShader, 0, ShaderTraits{8});
}

TEST_F(GraphicsStageTest, ProgramsGetTheirConstants) {
    const ShaderTraits pixel{.readsDriverConstants = 1, .buffer3 = {32, 64, 2}, .buffer2 = {4096, 0, 1}};
    const ddi::StaticSampler sampler{};
    ddi::RootSignatureDescription withSampler = Signature;
    withSampler.samplerCount = 1, withSampler.samplers = &sampler;
    const sim::RootSignature signature(app->device, withSampler);
    const sim::GraphicsPipeline pipeline(app->device, signature,
                                         {.hull = ShaderTraits{}, .pixel = pixel, .views = {{}, {}}});

    const StageConstants& constants = DriverObject(pipeline).ConstantsOf(Stage::Pixel);
    ASSERT_EQ(constants.block.size(), sizeof(DriverConstants));
    const auto block = base::Load<DriverConstants>(constants.block.data());
    EXPECT_EQ(Load<u64>(block.dataAddress), sim::CodeHashOf(pixel));
    EXPECT_NE(block.firstSampler, 0u);
    EXPECT_EQ(constants.heapAddress, offsetof(DriverConstants, heapAddress));
    EXPECT_EQ(constants.stencilReference, offsetof(DriverConstants, stencilReference));
    EXPECT_THAT(WordsOf(constants.buffer3), ElementsAre(32, 64, 2));
    EXPECT_EQ(constants.buffer2.registers, 0u) << "its address would be past the end of the root arguments";

    constexpr u32 ViewsAt = offsetof(DriverConstants, views);
    EXPECT_THAT(DriverObject(pipeline).ConstantsOf(Stage::Vertex).views,
                testing::Optional(ElementsAre(ViewsAt, ViewsAt + 4, ViewsAt + 8)));
    EXPECT_EQ(DriverObject(pipeline).stagesWithConstants, StageBit(Stage::Vertex) | StageBit(Stage::Pixel));
}

// No compile asks for a work buffer yet, but a stored pipeline can.
TEST_F(GraphicsStageTest, ProgramsFindTheFirstWorkBuffer) {
    const sim::RootSignature signature(app->device, Signature);
    const sim::GraphicsPipeline pipeline(app->device, signature,
                                         {.vertex = {{.name = 1, .readsDriverConstants = 1}}});
    StoredPipeline stored = StoredPipeline::Of(DriverObject(pipeline));
    std::get<StoredGraphics>(stored.content).programs.workBytes[0] = 8192;
    const GraphicsPipelineState working(ObjectFromHandle<Device>(app->device.Handle()),
                                        DriverObject(pipeline).arguments, {.stored = &stored});
    const auto block = base::Load<DriverConstants>(working.ConstantsOf(Stage::Vertex).block.data());
    Load<u32>(block.workAddress + 8192 - sizeof(u32));
}

class ScratchMemoryTest : public GraphicsStageTest, public testing::WithParamInterface<u32> {};

// The pixel stage's command has the thread count of one part of the GPU. The parameter selects a GPU with
// eight parts, or with an unknown number of them.
INSTANTIATE_TEST_SUITE_P(, ScratchMemoryTest, testing::Values(1u << 31, 0));

TEST_P(ScratchMemoryTest, ServesAllThreadsOfItsStage) {
    StartOn(sim::FrontEnd()
                .With(sim::BlockWord::FirstFeatures, GetParam())
                .With(sim::BlockWord::ExecutionUnits, 4)
                .With(sim::BlockWord::ThreadsPerUnit, 2));
    constexpr u32 Bytes = 64 * 1024, Threads = 4;
    const u32 pixelThreads = GetParam() != 0 ? 8 * Threads : 7 * 4 * 2;
    auto spilling = [this, name = 0u](u32 bytes) mutable {
        const auto next = [&] { return ShaderTraits{.name = ++name, .scratchBytes = bytes}; };
        return Blocks({next(), next(), next(), next(), next()});
    };
    const auto scratchOf = [](const PipelineBlocks& blocks) {
        return std::array{blocks.vertexShader.Get(CmdVertexShader::Scratch),
                          blocks.hullShader.Get(CmdHullShader::Scratch),
                          blocks.domainShader.Get(CmdDomainShader::Scratch),
                          blocks.geometryShader.Get(CmdGeometryShader::Scratch),
                          blocks.pixelShader.Get(CmdPixelShader::Scratch)};
    };
    const PipelineBlocks first = spilling(Bytes);
    EXPECT_EQ(first.hullShader.Get(CmdHullShader::ScratchCode), 6u);
    const auto starts = scratchOf(first);
    for (u32 stage = 0; stage < starts.size(); ++stage) {
        const u32 size = Bytes * (stage == 4 ? pixelThreads : Threads);
        Load<u32>(InstructionBase() + starts[stage] + size - 4);
        EXPECT_EQ(std::ranges::count_if(starts, [&](u32 other) { return other - starts[stage] < size; }), 1)
            << stage;
    }
    EXPECT_EQ(scratchOf(spilling(Bytes)), starts);

    const auto closer = scratchOf(spilling(Bytes / 2));  // each size per thread has its own buffer
    for (u32 stage = 0; stage < starts.size(); ++stage) EXPECT_NE(closer[stage], starts[stage]) << stage;
}

TEST_F(GraphicsStageTest, StreamOutputHasItsWords) {
    const sim::StreamOutput output{{{0, 0, 1, 0xF}, {0, 0, ddi::StreamOutputEntry::Gap, 3}}, {32}};
    const PipelineBlocks afterShader = Blocks({.geometry = ShaderTraits{}, .streamOutput = output});
    EXPECT_THAT(WordsOf(afterShader.streamOut), ElementsAre(0x781E0003, 0x82000000, 0x20, 0x20, 0));
    EXPECT_THAT(afterShader.streamOutDeclarations, ElementsAre(0x79170005, 1, 2, 0x001F, 0, 0x0BF3, 0));

    const PipelineBlocks streams =
        Blocks({.streamOutput = {{{{1, 3, 6, 1}, {9, 2, 0, 2}}, {1, 2, 3, 4, 5}, ~0u}}});
    EXPECT_THAT(WordsOf(streams.streamOut),
                ElementsAre(0x781E0003, 0xDA000000, 0x21012401, 0x00020001, 0x00040003));
    EXPECT_THAT(streams.streamOutDeclarations,
                ElementsAre(0x79170005, 0x4080, 0x01000100, 0x30610000, 0x20020000, 0, 0));

    ChangePrograms<&Entries::CompileVsStage, siblings::CompiledVsProgram>(
        [](auto& program) { program.hasExtraHeader = 1; });
    const PipelineBlocks alone = Blocks({.vertex = ShaderTraits{9}, .streamOutput = output});
    EXPECT_THAT(WordsOf(alone.streamOut), ElementsAre(0x781E0003, 0x82000000, 0x01010121, 0x20, 0));
    EXPECT_THAT(alone.streamOutDeclarations, ElementsAre(0x79170005, 1, 2, 0x003F, 0, 0x0813, 0));
    EXPECT_EQ(alone.geometryShader.Get(CmdGeometryShader::IsOn), 0u);
}

TEST_F(GraphicsStageTest, AStreamHasRoomFor128Entries) {
    sim::StreamOutput output;
    for (u32 i = 0; i < 200; ++i) output.entries.push_back({i % 2, 0, 1, 1});
    EXPECT_EQ(Blocks({.streamOutput = output}).streamOutDeclarations.size(), 3 + 2 * 100u);
    output.entries.assign(129, {});
    const sim::RootSignature signature(app->device, Signature);
    EXPECT_EQ(sim::GraphicsPipeline(app->device, signature, {.streamOutput = output}).Result(), E_INVALIDARG);
}

TEST_F(GraphicsStageTest, HasTheWorkaroundsOfItsGpu) {
    StartOn(sim::FrontEnd()
                .With(Switch::FlushBeforeGeometryShader)
                .With(Switch::DomainShaderCacheOff)
                .With(Switch::DummyPixelConstantRead));
    const auto writesFlush = [this](const PipelineBlocks& blocks) {
        BlockSet set;
        set.Add(Block::GeometryShader);
        return Written(app->device, blocks, set, nullptr).at(1) == 0x00101021;
    };
    const PipelineBlocks plain = Blocks(AllStages());
    EXPECT_TRUE(writesFlush(plain));
    EXPECT_EQ(plain.domainShader.dwords[7] & 2, 2u);
    EXPECT_EQ(plain.pixelShader.dwords[6] & 0x800, 0x800u);
    const PipelineBlocks other =
        Blocks({.geometry = ShaderTraits{.entrySize = 8}, .pixel = ShaderTraits{.inputs = 1}});
    EXPECT_FALSE(writesFlush(other));
    EXPECT_EQ(other.pixelShader.dwords[6] & 0x800, 0u);
}

TEST_F(GraphicsStageTest, TheInstrumentationToolIsToldOfEveryKernel) {
    using Report = std::array<u64, 3>;  // kind, width, number in its pipeline
    static std::vector<Report> reports;
    const sim::InstrumentationTool tool;
    tool->entries.ReportKernel = [](void*, const siblings::VtrakKernelReport* report, const void* binary,
                                    u64) {
        EXPECT_EQ(base::Load<u32>(binary, sizeof(sim::KernelMark)), report->simdWidth);
        reports.push_back({report->kind, report->simdWidth, report->identifier - report->pipeline * 16});
    };
    StartOn();
    GraphicsDescription description = AllStages();
    description.domain->widths = 8 + 4;
    description.pixel->widths = 8 + 16 + 32;
    Blocks(description);
    EXPECT_EQ(std::exchange(reports, {}),
              (std::vector<Report>{
                  {3, 8, 0}, {6, 8, 1}, {1, 8, 2}, {2, 8, 3}, {2, 4, 4}, {4, 8, 5}, {4, 16, 7}, {4, 32, 6}}));
    Blocks({.pixel = ShaderTraits{.widths = 16}});
    EXPECT_EQ(std::exchange(reports, {}), (std::vector<Report>{{3, 8, 0}, {4, 16, 5}}));
    Stop();
}

}  // namespace
}  // namespace state_test
