#include "blt/templates.h"
#include "tests/blt/model_test.h"

// The exact dwords that built-in operations write.

namespace sim {
namespace {

using Words = std::vector<u32>;

// The dwords after each header in the templates, up to the last one that is not 0.
const std::map<u32, Words> Bodies = {
    {0x78090007,
     {0x02000000, 0x22220000, 0x02000000, 0x11110000, 0x02000000, 0x11110000, 0x02000010, 0x11110000}},
    {0x78090005, {0x02000000, 0x22220000, 0x02000000, 0x11110000, 0x02000000, 0x11110000}},
    {0x78100007, {0, 0, 0, 0, 0, 0x800, 0, 0x00210000}},
    {0x78550003, {~0u, ~0u, ~0u, ~0u}},
    {0x781C0002, {0, 0x427C0000, 0x42800000}},
    {0x78110008, {0, 0, 0, 0, 0, 0x00020000, 8}},
    {0x78050006, {0xE0040000}},
    {0x78180000, {0xFFFF}},
    {0x784D0000, {0x41084280}},
    {0x78500003, {0x00A10000}},
    {0x78120002, {0x00040000, 0x40000201, 0x0003FFEF}},
    {0x78130002, {0, 0x00020000, 0x02004808}},
    {0x781F0004, {0x00800820, 0, 3, ~0u, ~0u}},
    {0x78510009,
     {0x00010000, 0x00030002, 0x00050004, 0x00070006, 0x00090008, 0x000B000A, 0x000D000C, 0x000F000E}},
    {0x7820000A, {0, 0, 0x84000000, 0, 0, 0x1F800102, 0x00020000}},
    {0x78140000, {0x280}},
    {0x784F0000, {0x80000100}},
    {0x784B0000, {15}},
};

Words Cmd(u32 header, Words body) {
    body.insert(body.begin(), header);
    body.resize((header & 0xFF) + 2);
    return body;
}

Words Join(std::initializer_list<Words> runs) {
    Words all;
    for (const Words& run : runs) all.insert(all.end(), run.begin(), run.end());
    return all;
}

Words Cmds(std::initializer_list<u32> headers) {
    Words all;
    for (const u32 header : headers)
        all = Join({all, Cmd(header, Bodies.contains(header) ? Bodies.at(header) : Words())});
    return all;
}

const Words NoStages = Cmds({0x78100007, 0x78150009, 0x784A0000, 0x78550003, 0x781B0007, 0x78190009,
                             0x781C0002, 0x781D0009, 0x781A0009, 0x78110008, 0x78160009, 0x781E0003});
const Words NoDepth = Cmds({0x78050006, 0x78060003, 0x78070003});
const Words Instancing = Join({Cmd(0x78490001, {0}), Cmd(0x78490001, {1}), Cmd(0x78490001, {2})});
const Words Three = Join({Cmds({0x78090005}), Instancing}),
            Four = Join({Cmds({0x78090007}), Instancing, Cmd(0x78490001, {3})});
const Words Raster = Cmds({0x784E0002, 0x78180000, 0x784D0000, 0x78500003, 0x78120002, 0x78130002});
const Words FlatRaster = Join({Raster, Cmds({0x781F0004, 0x78510009})});
const Words FlatEnd = Cmds({0x78140000, 0x784F0000, 0x78170009});
const Words CopyEnd =
    Join({Raster, Cmd(0x781F0004, {0x00800820, 0, 0, ~0u, ~0u}), Cmds({0x78510009}), Cmd(0x78140000, {0xA80}),
          Cmd(0x784F0000, {0x80000140}), Four, Cmds({0x78170009})});
const Words CopyState = Join({{0x00412345, 0x680B0000}, NoStages, Cmds({0x78060003}), CopyEnd});
const Words ClearUavState = Join({{0x680B0000}, Four, NoStages, FlatRaster, FlatEnd});

TEST(BuiltInTemplates, HaveTheExpectedWords) {
    const struct {
        const BRIVO::PipelineTemplate& pipeline;
        u32 flush;
        Words words;
    } cases[] = {
        {BRIVO::BltPipelineStateTemplate, 0, CopyState},
        {BRIVO::ResolvePipelineStateTemplate, 0, Join({{0x00412345, 0x680B0000}, NoStages, CopyEnd})},
        {BRIVO::CopyTilesPipelineStateTemplate, 0, Join({{0x680B0000}, NoStages, NoDepth, CopyEnd})},
        {BRIVO::ClearUavPipelineStateTemplate, 0x01101000, ClearUavState},
        {BRIVO::AuxResolvePipelineStateTemplate, 0x01101000,
         Join({{0x680B0000}, Three, NoStages, FlatRaster, FlatEnd})},
        {BRIVO::ClearRtPipelineStateTemplate, 0x01101000,
         Join({{0x680B0000}, Four, NoStages, NoDepth, FlatRaster, FlatEnd})},
        {BRIVO::FastClearPipelineStateTemplate, 0,
         Join({{0x680B0000}, Three, NoStages, NoDepth, FlatRaster, Cmds({0x7820000A}), FlatEnd})},
        {BRIVO::ClearDsPipelineStateTemplate, 0x01104001,
         Join({{0x680B0000},
               Three,
               NoStages,
               Cmd(0x78500003, {0x00210000}),
               Cmds({0x78120002, 0x78130002}),
               Cmd(0x781F0004, {0, 0, 0, ~0u, ~0u}),
               Cmds({0x784D0000, 0x78140000}),
               Cmd(0x7820000A, {0, 0, 0x04000000, 0, 0, 0x1F800002}),
               Cmd(0x784F0000, {}),
               Cmds({0x78170009, 0x784B0000})})},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(&test - cases);
        EXPECT_EQ(test.pipeline.leadingFlush, test.flush);
        EXPECT_EQ(Words(test.pipeline.commands.begin(), test.pipeline.commands.end()), test.words);
    }
}

// The expected addresses are taken from the draw itself. Tests that compare the moved bytes check them.
class BuiltInCommands : public ModelTest {
  protected:
    // The dwords that follow the switch to built-in work, without jumps and base addresses.
    Words Recorded() {
        Words words;
        for (const KeptCommand& command : runtime.kernel.gpu.commands) {
            if (command->Name() == "CmdStageDataGS") {
                words.clear();
            } else if (!command->Name().starts_with("CmdBatch") && command->Name() != "CmdStateBases") {
                words.insert(words.end(), command->dwords.begin(), command->dwords.end());
            }
        }
        return words;
    }

    const Command& InForce(std::string_view name) { return *Piece(0).draw.state->Find(name); }
    u32 DynamicState() { return InForce("CmdBlendStatePointer")[1] & ~63u; }

    Words DrawState(u32 execution, u32 samples = 0) {
        const u32 state = DynamicState();
        const Command& shader = InForce("CmdPixelShader");
        return Join({{0x780F0000, state + 96, 0x78210000, state + 128, 0x78230000, state + 224, 0x78240000,
                      state + 1, 0x780E0000, state + 193},
                     Cmd(0x7820000A, {shader[1], shader[2], execution, 0, 0, 0x1F800002, 0x00060000}),
                     {0x780D0000, samples}});
    }
    Words BindingTable() { return {0x782A0000, InForce("CmdBindingTablePS")[1]}; }
    Words VertexBuffer() {
        const std::array<u32, 4>& buffer = Piece(0).draw.state->vertexBuffers.at(0);
        return {0x78080003, (buffer[0] & 0x007F0000) | 0x4020, buffer[1], buffer[2], 96};
    }

    const Words predicatedDraw{0x784B0000, 15, 0x7B000105, 0, 3, 0, 1, 0, 0};
};

TEST_F(BuiltInCommands, OfACopyHaveTheExpectedWords) {
    const CommandList list = NewList();
    CopyBytes(list, NewBuffer(300), 0, NewBuffer(64), 0, 64);
    Run(list);
    const Words flushes =
        Join({Cmd(0x7A000004, {0x101021}), Cmd(0x7A000004, {0xC0C}), Cmd(0x7A000004, {0x10})});
    EXPECT_EQ(Recorded(), Join({flushes,
                                CopyState,
                                DrawState(0x84040000),
                                Cmds({0x78050006, 0x78070003, 0x78040001}),
                                BindingTable(),
                                VertexBuffer(),
                                predicatedDraw,
                                {0x680B0001},
                                flushes}));

    std::array<u32, 64> state{};
    for (u32 target = 0; target < 8; ++target)
        state[1 + 2 * target] = 0x04202100, state[2 + 2 * target] = 0xB;
    state[25] = 0x3FFF3FFF;
    state[40] = state[42] = 0xBF800000;
    state[41] = state[43] = state[47] = state[57] = 0x3F800000;
    state[45] = std::bit_cast<u32>(300.0f);
    state[49] = 0x7F;
    EXPECT_EQ(Load<decltype(state)>(Piece(0).draw.bases.dynamicState + DynamicState()), state);
}

TEST_F(BuiltInCommands, AroundACopyDependOnTheGpu) {
    StartOn(FrontEnd().With(Switch::EmptyFlushFirst).With(Switch::FenceOnVertexFetchInvalidate));
    const CommandList list = NewList();
    CopyWhole(list, NewBuffer(64), NewBuffer(64));
    Run(list);
    EXPECT_EQ(Flushes(), (Words{0x101021, 0xC0C, 0, 0x4010, 0x101021, 0xC0C, 0, 0x4010}));
}

TEST_F(BuiltInCommands, OfAClearThroughAViewHaveTheExpectedWords) {
    const CommandList list = NewList();
    ClearUav(
        app->device, list, NewBuffer(64),
        {.format = Format::R8_UINT, .dimension = ddi::ViewDimension::Buffer, .buffer = {.elementCount = 3}},
        {{7}, {7}});
    Run(list);
    const Command& last = *CommandsNamed("CmdPipeFlush").back();
    const u32 low = last[2], high = last[3];
    EXPECT_EQ(Recorded(), Join({Cmd(0x7A000004, {0x01101000, low, high}),
                                ClearUavState,
                                DrawState(0x04000000),
                                Cmd(0x7A000004, {0x01000000}),
                                Cmd(0x7A000004, {0x4010, low, high, 1}),
                                VertexBuffer(),
                                BindingTable(),
                                predicatedDraw,
                                {0x680B0001},
                                Cmd(0x7A000004, {0x105021, low, high})}));
}

}  // namespace
}  // namespace sim
