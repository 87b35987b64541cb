#include "tests/pipeline/graphics_test.h"
#include "tests/resources/request_buffer.h"

namespace state_test {
namespace {

using namespace BRIVO;
using ddi::Blend;
using ddi::Comparison;
using ddi::Format;
using ddi::StencilOperation;
using testing::ElementsAre;
using Entries = siblings::ShaderCompilerEntryTable;

constexpr u32 Add = ddi::BlendOperation::Add, Keep = StencilOperation::Keep;
constexpr ddi::TargetBlendDescription AlphaBlending{
    1, 0, Blend::SourceAlpha, Blend::InverseSourceAlpha, Add, Blend::One, Blend::One, Add, 0, 15};

ddi::BlendDescription Blending(const ddi::TargetBlendDescription& target) {
    return {.targets = {target}};
}

class FixedStateTest : public PipelineTest {
  protected:
    PipelineBlocks Blocks(const GraphicsDescription& description) const {
        return BlocksOf(app->device, description);
    }
    Words Elements(const PipelineBlocks& blocks) const {
        return WordsOf(blocks.vertexElements, blocks.vertexElements.Size());
    }
    Words Instancing(const PipelineBlocks& blocks) const {
        return WordsOf(blocks.instancing.commands,
                       blocks.instancing.count * sizeof(CmdVertexFetchInstancing));
    }
};

TEST_F(FixedStateTest, BlendStatesHaveTheirWords) {
    const struct {
        const char* name;
        ddi::TargetBlendDescription target;
        u32 entry[2], pixelBlend;
    } cases[] = {
        {"off", {0, 0, 2, 1, 1, 2, 1, 1, 4, 15}, {0x06203100, 0x50000008}, 0x41886280},
        {"on without an effect", {1, 0, 2, 1, 1, 2, 1, 1, 4, 15}, {0x06203100, 0x50000008}, 0x41886280},
        {"red and alpha", {1, 0, 5, 6, 1, 14, 15, 2, 4, 9}, {0x8E611823, 0x5000000B}, 0x68C0E680},
        {"minimum and maximum", {1, 0, 5, 6, 4, 5, 6, 5, 4, 15}, {0x842C2180, 0x5000000B}, 0x61084280},
        {"a logic operation", {0, 1, 2, 1, 1, 2, 1, 1, 10, 15}, {0x06203100, 0xB0000008}, 0x41886280},
        {"nothing written", {0, 0, 2, 1, 1, 2, 1, 1, 4, 0}, {0x0620310F, 0x50000008}, 0x01886280},
        {"numbers past the end of the tables",
         {0, 0, 99, 1, 99, 2, 1, 1, 99, 15},
         {0x46203100, 0x00000008},
         0x418C6280},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const PipelineBlocks blocks =
            Blocks({.blend = Blending(row.target), .targets = {2, Format::R8G8B8A8_UNORM}});
        Words table{0x40000000};
        for (u32 i = 0; i < 8; ++i)
            table.insert(table.end(), {row.entry[0] | (i < 2 ? 0 : 0xF), row.entry[1]});
        EXPECT_EQ(WordsOf(blocks.blendTable), table);
        EXPECT_THAT(WordsOf(blocks.pixelBlend), ElementsAre(0x784D0000, row.pixelBlend));
    }
}

TEST_F(FixedStateTest, BlendingFollowsTargetsAndPixelShader) {
    ddi::TargetBlendDescription onlyAlpha = AlphaBlending;
    onlyAlpha.source = Blend::One, onlyAlpha.destination = Blend::Zero;
    const BlendStateBlock mixed =
        Blocks({.blend = Blending(onlyAlpha), .targets = {Format::R8G8B8A8_UNORM, Format::R16G16_FLOAT}})
            .blendTable;
    EXPECT_EQ(mixed.targets[0].Get(TargetBlend::Blends), 1u);
    EXPECT_EQ(mixed.targets[1].Get(TargetBlend::Blends), 0u) << "the second target has no alpha";
    EXPECT_EQ(Blocks({.targets = {}}).pixelBlend.Get(CmdPixelBlend::WritesTarget), 0u);

    ChangePrograms<&Entries::CompilePsStage, siblings::CompiledPsProgram>(
        [](auto& program) { program.mirrorsTargets = program.replacesDestinationFactor = 1; });
    ddi::TargetBlendDescription twoSources = AlphaBlending;
    twoSources.destination = Blend::InverseSecondSourceColor;
    const PipelineBlocks blocks = Blocks({.blend = Blending(twoSources)});
    EXPECT_EQ(blocks.blendTable.targets[0].Get(TargetBlend::Destination), 17u);
    EXPECT_EQ(blocks.pixelBlend.Get(CmdPixelBlend::Destination), 1u);
    EXPECT_EQ(blocks.blendTable.targets[4].Get(TargetBlend::KeptChannels), 0u);
    EXPECT_EQ(blocks.blendTable.targets[4].Get(TargetBlend::Blends), 0u);
}

TEST_F(FixedStateTest, RasterizerStatesHaveTheirWords) {
    const struct {
        ddi::RasterizerDescription description;
        Words raster;
        u32 setup;
    } cases[] = {
        {sim::DefaultRasterizer(), {0x78500003, 0x04830383, 0, 0, 0}, 0x402},
        {{2, 2, 5, -2, 0.5f, 1.0f, 0, 0, 0, 1, 0, 1},
         {0x78500003, 0x01A203AC, 0xC0000000, 0x3F800000, 0x3F000000},
         0x200402},
        {{.cullMode = 1, .multisample = 1, .forcedSampleCount = 3},
         {0x78500003, 0x00851380, 0, 0, 0},
         0xB3402},
        {{.antialiasedLines = 1, .forcedSampleCount = 16}, {0x78500003, 0x00950380, 0, 0, 0}, 0x200402},
    };
    for (const auto& row : cases) {
        const PipelineBlocks blocks = Blocks({.rasterizer = row.description});
        EXPECT_THAT(WordsOf(blocks.clip), ElementsAre(0x78120002, 0x00040400, 0xD4000001, 0x0003FFE0));
        EXPECT_EQ(WordsOf(blocks.raster), row.raster);
        EXPECT_THAT(WordsOf(blocks.triangleSetup),
                    ElementsAre(0x78130002, row.setup, 0x00020000, 0x02004808));
    }
}

TEST_F(FixedStateTest, OnlySingleSampledTargetsHaveAntialiasedLines) {
    for (const u32 samples : {1, 4}) {
        const PipelineBlocks blocks =
            Blocks({.rasterizer = {{.antialiasedLines = 1}}, .samples = {samples, 0}});
        EXPECT_EQ(blocks.raster.Get(CmdRaster::AntialiasesLines), samples == 1);
    }
}

TEST_F(FixedStateTest, SamplesAndClippingFollowThePipeline) {
    const PipelineBlocks centered =
        Blocks({.samples = {8, ddi::SampleDescription::CenterPattern}, .sampleMask = 0x12345});
    EXPECT_THAT(WordsOf(centered.multisample), ElementsAre(0x780D0000, 6));
    EXPECT_THAT(WordsOf(centered.sampleMask), ElementsAre(0x78180000, 0x2345));
    EXPECT_EQ(centered.samplePattern.dwords[7], 0x88888888);
    EXPECT_EQ(centered.samplePattern.dwords[8], 0x00888888u);
    EXPECT_EQ(WordsOf(Blocks({.samples = {8, ddi::SampleDescription::StandardPattern}}).samplePattern),
              WordsOf(CmdSamplePattern{}));
    EXPECT_EQ(Blocks({.sampleMask = 0}).sampleMask.Get(CmdSampleMask::Mask), 0u);
    EXPECT_EQ(Blocks({.pixel = ShaderTraits{.pixelControl = 0x40000004}, .sampleMask = 0})
                  .sampleMask.Get(CmdSampleMask::Mask),
              1u)
        << "the shader writes only through views";

    constexpr ShaderTraits Choosing{.writesArrayIndex = 1, .writesViewportIndex = 1};
    EXPECT_EQ(Blocks({.vertex = Choosing}).clip.dwords[3], 0x0003FFCFu);
    EXPECT_EQ(Blocks({.vertex = Choosing, .geometry = ShaderTraits{}}).clip.dwords[3], 0x0003FFEFu);
}

TEST_F(FixedStateTest, DepthStencilStatesHaveTheirWords) {
    constexpr ddi::StencilFaceDescription OnFail{StencilOperation::Replace, Keep, Keep,
                                                 Comparison::LessEqual};
    constexpr ddi::StencilFaceDescription OnPass{Keep, Keep, StencilOperation::Zero, Comparison::Less};
    constexpr ddi::StencilFaceDescription OnDepthFail{Keep, StencilOperation::Zero, Keep, Comparison::Always};
    constexpr ddi::StencilFaceDescription Always{6, 7, 8, Comparison::Greater};
    const auto with = [](ddi::StencilFaceDescription face, u32 function, u8 readMask) {
        face.function = function;
        return ddi::DepthStencilDescription{0, 0, 0, 1, 1, 0, readMask, 1, face};
    };
    const struct {
        const char* name;
        ddi::DepthStencilDescription description;
        u32 tests, masks;
        bool writesAt0, writesAt255;
    } cases[] = {
        {"less", {1, 1, Comparison::Less}, 0x43},
        {"less or equal", {1, 1, Comparison::LessEqual}, 0x83},
        {"equal writes nothing", {1, 1, Comparison::Equal}, 0x62},
        {"always tests nothing", {1, 1, Comparison::Always}, 0x01},
        {"off", {0, 1, Comparison::Less, 0, 1, 1, 1, 1, Always, Always}, 0},
        {"front", {0, 0, 0, 1, 1, 0, 0x0F, 0xF0, OnFail, Always}, 0x4000041C, 0x0FF00FF0, false, true},
        {"back", {0, 0, 0, 1, 0, 1, 1, 2, Always, Always}, 0x005F701C, 0x01020102, true, true},
        {"no write mask", {0, 0, 0, 1, 0, 1, 1, 0, Always, Always}, 0x005F7018, 0x01000100},
        {"nothing is below 255", {0, 0, 0, 1, 1, 0, 1, 1, OnPass}, 0x0080021C, 0x01010101, true, false},
        {"nothing is read", {0, 0, 0, 1, 1, 0, 0, 1, OnPass}, 0x00800218, 0x00010001},
        {"never passes", with(OnPass, Comparison::Never, 1), 0x00800118, 0x01010101},
        {"nothing is above 255", with(OnFail, Comparison::GreaterEqual, 255), 0x4000071C, 0xFF01FF01, true},
        {"masked", with(OnFail, Comparison::GreaterEqual, 15), 0x4000071C, 0x0F010F01, true, true},
        {"nothing differs", with(OnPass, Comparison::NotEqual, 0), 0x00800618, 0x00010001},
        {"unknown function", with(OnPass, 9, 0), 0x0080011C, 0x00010001, true, true},
        {"depth cannot fail", {0, 0, 0, 1, 1, 0, 1, 1, OnDepthFail}, 0x04000018, 0x01010101},
        {"depth can fail",
         {1, 0, Comparison::Less, 1, 1, 0, 1, 1, OnDepthFail},
         0x0400005E,
         0x01010101,
         true,
         true},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const PreparedDepthStencil prepared = Blocks({.depthStencil = row.description}).depthStencil;
        EXPECT_THAT(WordsOf(prepared.With(7)), ElementsAre(0x784E0002, row.tests, row.masks, 0x0707));
        EXPECT_EQ(prepared.With(0).Get(CmdDepthStencil::WritesStencil), row.writesAt0);
        EXPECT_EQ(prepared.With(255).Get(CmdDepthStencil::WritesStencil), row.writesAt255);
    }
    const ShaderTraits givesReference{.pixelControl = 1 << 5};
    EXPECT_EQ(Blocks({.pixel = givesReference, .depthStencil = cases[5].description})
                  .depthStencil.With(0)
                  .Get(CmdDepthStencil::WritesStencil),
              1u);
}

TEST_F(FixedStateTest, APixelShaderCanMakeTheDepthTestStrict) {
    ChangePrograms<&Entries::CompilePsStage, siblings::CompiledPsProgram>(
        [](auto& program) { program.strictDepthTest = 1; });
    const auto functionOf = [this](const ddi::DepthStencilDescription& description) {
        return Blocks({.depthStencil = description}).depthStencil.command.Get(CmdDepthStencil::DepthFunction);
    };
    using Function = CmdDepthStencil::Function;
    EXPECT_EQ(functionOf({1, 1, Comparison::LessEqual}), Function::Less);
    EXPECT_EQ(functionOf({1, 1, Comparison::GreaterEqual}), Function::Greater);

    constexpr u32 Zero = StencilOperation::Zero, Always = Comparison::Always;
    constexpr ddi::StencilFaceDescription OnFail{Zero, Keep, Keep, Comparison::Equal},
        OnDepthFail{Keep, Zero, Keep, Always}, OnPass{Keep, Keep, Zero, Always};
    const struct {
        const char* stencilChanges;
        ddi::StencilFaceDescription front, back;
        u32 function;
    } cases[] = {
        {"whatever the depth", OnFail, OnFail, Function::Less},
        {"where front faces pass", OnPass, OnFail, Function::LessEqual},
        {"where back faces pass", OnFail, OnPass, Function::LessEqual},
        {"where front faces are hidden", OnDepthFail, OnFail, Function::LessEqual},
        {"where back faces are hidden", OnFail, OnDepthFail, Function::LessEqual},
        {"where any face is hidden", OnDepthFail, OnDepthFail, Function::LessEqual},
    };
    for (const auto& row : cases)
        EXPECT_EQ(functionOf({1, 1, Comparison::LessEqual, 1, 1, 1, 1, 1, row.front, row.back}), row.function)
            << row.stencilChanges;
}

TEST_F(FixedStateTest, ElementsAreOrderedByRegisterWithoutUnusedOnes) {
    const std::vector<ddi::InputElement> elements = {{3, 0x1010, Format::R32_UINT, 1, 5, 4},
                                                     {0, 0, Format::R32G32_FLOAT, 0, 0, 0},
                                                     {1, 8, Format::R32G32B32A32_SINT, 0, 0, 1}};
    const PipelineBlocks all = Blocks({.elements = elements, .stripCutValue = ddi::StripCut::At16Bits});
    EXPECT_THAT(Elements(all),
                ElementsAre(0x78090009, 0x02850000, 0x11230000, 0x06010008, 0x11110000, 0x02000000,
                            0x22230000, 0x02000000, 0x22230000, 0x0ED70010, 0x12240000));
    EXPECT_THAT(Instancing(all), ElementsAre(0x78490001, 0x104, 5, 0x78490001, 0, 0, 0x78490001, 1, 0));
    EXPECT_THAT(WordsOf(all.vertexFetch), ElementsAre(0x780C0300, 0xFFFF));

    const PipelineBlocks some = Blocks({.vertex = ShaderTraits{.inputs = 0x112}, .elements = elements});
    EXPECT_THAT(Elements(some), ElementsAre(0x78090005, 0x06010008, 0x11110000, 0x0ED70010, 0x12240000,
                                            0x02000000, 0x22230000));
    EXPECT_THAT(Instancing(some), ElementsAre(0x78490001, 0x101, 5, 0x78490001, 0, 0));
    EXPECT_THAT(WordsOf(some.packing), ElementsAre(0x78550003, 0xFFF, 0, 0, 0));
}

TEST_F(FixedStateTest, ElementsThatTheGpuHasNoRoomForAreRefused) {
    using List = std::vector<ddi::InputElement>;
    const sim::RootSignature signature(app->device, Signature);
    for (const List& elements : {List(33), List{{.slot = 32}}, List{{.inputRegister = 32}}}) {
        EXPECT_EQ(sim::GraphicsPipeline(app->device, signature, {.elements = elements}).Result(),
                  E_INVALIDARG);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    }
}

TEST_F(FixedStateTest, AnExtensionRequestAppliesToOneLayoutAndItsPipeline) {
    struct Element {
        u32 semantic[3];
        Format format;
        u32 slot, offset = ~0u, classification, stepRate;
    };
    RequestBuffer request(app->device);
    const auto send = [&](u64 offset, u32 count) {
        request.Write(40, offset);
        request.Write(48, count);
        ASSERT_EQ(request.Send(2, "RESCEXTNFUNC", 312), S_OK);
    };
    request.Write(32 + 400,
                  std::array{Element{.format = Format::R16_FLOAT}, Element{.format = Format::R8G8B8A8_UNORM},
                             Element{.format = Format::R8_UINT, .slot = 2},
                             Element{.format = Format{89}, .slot = 2},  // of no known size
                             Element{.format = Format::R8_UINT, .slot = 2, .offset = 9},
                             Element{.format = Format::R16_FLOAT, .slot = 2}});
    const GraphicsDescription description{.elements = {{{7, 0, Format::R32_FLOAT}}}, .targets = {}};
    const auto places = [](const PipelineBlocks& blocks) {
        Words found;
        for (const VertexElement& element :
             std::span(blocks.vertexElements.elements, blocks.vertexElements.Count()))
            found.insert(found.end(),
                         {element.Get(VertexElement::Buffer), element.Get(VertexElement::Offset)});
        return found;
    };
    send(400, 6);
    const PipelineBlocks requested = Blocks(description);
    EXPECT_THAT(places(requested), ElementsAre(0, 0, 0, 4, 2, 0, 2, 0, 2, 9, 2, 10));
    EXPECT_EQ(requested.pixelBlend.Get(CmdPixelBlend::WritesTarget), 1u)
        << "a requested pipeline may have more targets than the runtime knows";
    EXPECT_EQ(Blocks(description).pixelBlend.Get(CmdPixelBlend::WritesTarget), 0u)
        << "the request is used up";

    const sim::RootSignature signature(app->device, Signature);
    send(400, 3);
    const sim::GraphicsParts first(app->device, signature, description);
    EXPECT_THAT(places(Blocks(description)), ElementsAre(7, 0));

    for (const auto& [offset, count] : {std::pair<u64, u32>(400, 33), {4000, 3}, {~u64{0} - 8, 1}}) {
        send(offset, count);
        EXPECT_EQ(sim::GraphicsPipeline(app->device, signature, description).Result(), E_INVALIDARG);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
    }
}

}  // namespace
}  // namespace state_test
