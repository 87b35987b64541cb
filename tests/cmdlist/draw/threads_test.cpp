#include <thread>

#include "tests/cmdlist/draw/draw_test.h"

namespace draw_test {
namespace {

using DrawThreads = DrawTest;

TEST_F(DrawThreads, SharePipelineStatesAndNothingElse) {
    constexpr u32 Threads = 4, Draws = 60;
    std::vector<const sim::GraphicsPipeline*> pipelines;
    for (const sim::GraphicsDescription& description : sim::VariedPipelines())
        pipelines.push_back(&Make(description));
    const auto record = [&](const sim::CommandList& on, u32 thread) {
        scene->Bind(on);
        on.Call(slot::OmSetStencilRef, thread);
        for (u32 i = 0; i < Draws; ++i) {
            on.Call(slot::SetPipelineState, pipelines[i * (thread + 1) % 11]->Handle());
            on.Call(slot::DrawInstanced, 3, 1, 0, 0);
        }
    };
    struct Recorder {
        const sim::Device& device;
        const sim::CommandAllocator allocator{device};
        const sim::CommandPool pool{device, allocator};
        const sim::CommandList list{device, pool};
    };
    const Recorder recorders[Threads] = {{app->device}, {app->device}, {app->device}, {app->device}};
    {
        std::vector<std::jthread> threads;
        for (u32 i = 0; i < Threads; ++i) threads.emplace_back(record, std::cref(recorders[i].list), i);
    }
    for (u32 i = 0; i < Threads; ++i) {
        const std::vector<sim::Draw> together = Run(recorders[i].list).draws;
        list->Reset(app->pool);
        record(*list, i);
        const std::vector<sim::Draw>& alone = RunDraws();
        for (u32 draw = 0; draw < Draws; ++draw)
            ASSERT_THAT(sim::Differences(together.at(draw), alone.at(draw)), IsEmpty());
    }
}

}  // namespace
}  // namespace draw_test
