#include "tests/cmdlist/draw/draw_test.h"
#include "tests/random_draws.h"

// The state of a draw depends only on what was last set, and not on earlier draws.

namespace draw_test {
namespace {

using sim::Switch;

sim::FrontEnd WithAllWorkarounds() {
    return sim::FrontEnd()
        .With(Switch::ConstantsNeedBindingTableCommand)
        .With(Switch::RenewsPixelPushConstants)
        .With(Switch::ShiftsFirstPushConstants)
        .With(Switch::DummyPixelConstantRead)
        .With(Switch::ShortStateBases);
}

using RandomDraws = sim::ApplicationTest;

TEST_F(RandomDraws, UseTheStateThatWasLastSet) {
    for (u32 seed = 1; seed <= 4 && !HasFailure(); ++seed) {
        SCOPED_TRACE(seed);
        StartOn(seed % 2 == 0 ? WithAllWorkarounds() : sim::FrontEnd());
        sim::RandomDraws caller(*app, seed);
        const sim::CommandList list = NewList();
        // Each list starts with the state that the one before it has left in the GPU, reuses its memory, and
        // has other vertices.
        for (const int calls : {1500, 10, 1, 1, 10, 200}) {
            for (u32 offset = 0; offset < 4096; offset += sizeof(u32)) ++caller.scene.data.At<u32>(offset);
            caller.Begin(list);
            for (int i = 0; i < calls; ++i) caller.Next()(list);
            caller.Check(Run(list).draws);
            app->allocator.Reset();
            list.Reset(app->pool);
        }
    }
}

TEST_F(RandomDraws, UseInBundlesTheStateThatWasLastSet) {
    sim::RandomDraws caller(*app, 5);
    caller.isInBundle = true;
    const sim::CommandList list = NewList(), bundle = NewList(ddi::CommandListType::Bundle);
    caller.Begin(list);
    for (int i = 0; i < 800; ++i) caller.Next()(bundle);
    bundle.Close();
    list.Call(slot::SetViewInstanceMask, 15);  // ExecuteBundle resets it
    list.Call(slot::ExecuteBundle, bundle.Handle());
    caller.Check(Run(list).draws);
}

using PipelineSwitches = DrawTest;

TEST_F(PipelineSwitches, WriteWhatDiffersAndLeaveTheStateOfAFreshList) {
    std::vector<const sim::GraphicsPipeline*> pipelines;
    std::vector<sim::Draw> alone;
    const auto begin = [&] {
        list->Call(slot::SetGraphicsRootConstantBufferView, SceneArguments::ConstantView,
                   scene->data.Address());
        list->Call(slot::SetViewInstanceMask, 4);  // a single view, so that each call is one draw
    };
    for (const sim::GraphicsDescription& description : sim::VariedPipelines()) {
        pipelines.push_back(&Make(description));
        begin();
        Bind(*pipelines.back());
        Draw();
        alone.push_back(RunDraws().at(0));
        RecordAgain();
    }
    ASSERT_THAT(pipelines, SizeIs(14));

    // Every switch is repeated, because the driver remembers how two pipeline states differ.
    std::vector<std::size_t> order;
    for (int round = 0; round < 2; ++round) {
        for (std::size_t i = 0; i < pipelines.size() * pipelines.size(); ++i)
            order.insert(order.end(), {i / pipelines.size(), i % pipelines.size()});
    }
    begin();
    for (const std::size_t number : order) {
        Bind(*pipelines[number]);
        Draw();
    }
    const std::vector<sim::Draw>& draws = RunDraws();
    ASSERT_EQ(draws.size(), order.size());

    std::size_t next = 0;
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        const std::string name(command->Name());
        if (name == "CmdDrawPrimitive") {
            EXPECT_THAT(sim::Differences(draws[next], alone[order[next]]), IsEmpty()) << "draw " << next;
            ++next;
        }
        if (next == 0 || next == draws.size() || name == "CmdDrawPrimitive" || name == "CmdBatchJump")
            continue;
        ASSERT_NE(order[next - 1], order[next]) << name << " for the pipeline state that is in force";
        // The stages' shares of the on-chip memory are written together, and the depth buffer together with
        // a new null target.
        if (name.starts_with("CmdStageData") || name.ends_with("Buffer") || name == "CmdClearParameters")
            continue;
        const auto& before = draws[next - 1].inputs->commands;
        if (const auto old = before.find(name); old != before.end()) {
            ASSERT_FALSE(std::ranges::equal(old->second, command->dwords))
                << name << " again for draw " << next;
        }
    }
}

// Without the address sanitizer, each short-lived pipeline state usually gets the memory of the last one.
TEST_F(PipelineSwitches, TellApartPipelineStatesThatHadTheSameMemory) {
    std::optional<sim::Draw> first;
    for (const sim::GraphicsDescription& description : sim::VariedPipelines()) {
        const sim::GraphicsPipeline shortLived(app->device, scene->signature, description);
        Bind(shortLived);
        Draw();
        Bind(scene->pipeline);
        Draw();
        const sim::Draw last = RunDraws().back();
        if (!first) first = last;
        EXPECT_THAT(sim::Differences(last, *first), IsEmpty());
        RecordAgain();
    }
}

TEST_F(PipelineSwitches, CostNothingWithoutADraw) {
    const sim::GraphicsPipeline& other = Make(sim::VariedPipelines()[4]);
    Draw();
    Bind(other);
    Bind(scene->pipeline);
    Draw();
    RunDraws();
    EXPECT_THAT(CommandsBefore(1), IsEmpty());
}

using StateHeapGrowth = DrawTest;

// The tables of the hull and geometry stages overfill a chunk. The application sets its targets only once.
TEST_F(StateHeapGrowth, BindsTheTargetsAgain) {
    constexpr u32 Draws = 400;
    Bind(Make(sim::VariedPipelines()[10]));
    for (u32 i = 0; i < Draws; ++i) {
        SetConstant(i);
        Draw();
    }
    const std::vector<sim::Draw>& draws = RunDraws();
    ASSERT_THAT(draws, SizeIs(Draws));
    EXPECT_NE(draws.front().bases.surfaceState.address, draws.back().bases.surfaceState.address);
    for (u32 i = 0; i < Draws; ++i) {
        ASSERT_EQ(draws[i].inputs->targets, draws[0].inputs->targets) << i;
        ASSERT_EQ(sim::ArgumentsOf(draws[i], DrawInputs::Geometry).constants[0], i);
    }
}

}  // namespace
}  // namespace draw_test
