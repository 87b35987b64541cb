#include <thread>

#include "sim/slots.h"
#include "tests/cmdlist/indirect/indirect_test.h"
#include "tests/random_draws.h"

namespace indirect_test {
namespace {

using BundleThreads = IndirectTest;

TEST_F(BundleThreads, ReplayOneBundleLikeDirectCalls) {
    struct Recorder {
        const sim::Device& device;
        const sim::CommandAllocator allocator{device};
        const sim::CommandPool pool{device, allocator};
        const sim::CommandList list{device, pool};
    };
    for (const u32 seed : {11, 12}) {
        SCOPED_TRACE(seed);
        sim::RandomDraws caller(*app, seed);
        caller.isInBundle = true;
        Stage stages[] = {
            {*app, {DrawIndexed}}, {*app, {TwoConstants, VertexBuffer(1), Draw}}, {*app, {Dispatch}}};
        for (Stage& stage : stages) {
            stage.MakeRecords(3);
            stage.SetCount(2);
        }
        const Recorder recorders[] = {{app->device}, {app->device}};
        const sim::CommandList direct = NewList(), bundle = NewList(ddi::CommandListType::Bundle);
        for (const sim::CommandList* list : {&direct, &recorders[0].list, &recorders[1].list})
            caller.Begin(*list);

        for (u32 i = 0; i < 600; ++i) {
            const sim::RandomDraws::Call call = caller.Next();  // its arrays live only as long as it does
            for (const sim::CommandList* list : {&direct, &bundle}) {
                call(*list);
                if (i % 7 == 0) stages[i % 3].CallIndirectly(*list, 3, i % 2 == 0);
            }
        }
        bundle.Close();

        // These calls use the state that the bundle has set.
        std::vector<sim::RandomDraws::Call> later(40);
        std::ranges::generate(later, [&] { return caller.Next(); });
        const auto recordLater = [&](const sim::CommandList& list) {
            for (const sim::RandomDraws::Call& call : later) call(list);
        };
        recordLater(direct);
        {
            std::vector<std::jthread> threads;
            for (const Recorder& recorder : recorders) {
                threads.emplace_back([&, list = &recorder.list] {
                    list->Call(slot::ExecuteBundle, bundle.Handle());
                    recordLater(*list);
                });
            }
        }
        const Work expected = RunWork(direct);
        EXPECT_GT(expected.draws.size(), 100u);
        EXPECT_GT(expected.dispatches.size(), 10u);
        for (const Recorder& recorder : recorders) ExpectSame(RunWork(recorder.list), expected);
    }
}

}  // namespace
}  // namespace indirect_test
