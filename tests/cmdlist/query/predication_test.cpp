#include "tests/cmdlist/query/query_test.h"
#include "tests/predicates.h"
#include "tests/target_views.h"

namespace query_test {
namespace {

using Operation = ddi::PredicationOperation;
using testing::ElementsAre;

using Predication = sim::ApplicationTest;

TEST_F(Predication, TestsAll64BitsAndSkipsWorkUntilItIsEnded) {
    const Work work(*app);
    const Values values{0, 1, u64{1} << 32, u64{1} << 63};
    const ValueBuffer predicates(app->device, values);
    const sim::Resource& target = work.scene.targets[1];
    for (const Operation operation : {Operation::EqualZero, Operation::NotEqualZero}) {
        for (u32 i = 0; i < values.size(); ++i) {
            SCOPED_TRACE(testing::Message()
                         << values[i] << " with operation " << static_cast<u32>(operation));
            const bool runs = (values[i] == 0) != (operation == Operation::EqualZero);
            const ValueBuffer copies(app->device, {7, 0, 0, 0, 0});
            sim::WriteTexels(app->device, target,
                             Values(target.Description().width * target.Description().height, 0));
            const sim::CommandList list = NewList();
            list.Call(slot::SetPredication, predicates.Handle(), 8 * i, operation);
            work.Draw(list, 5);
            work.Dispatch(list, 1);
            sim::ClearTarget(app->device, list, {target}, {1, 1, 1, 1});
            list.Call(slot::CopyBufferRegion, {copies.Handle(), 8}, {copies.Handle(), 0}, 8);
            list.Call(slot::AtomicCopyBuffer, {copies.Handle(), 16}, {copies.Handle(), 0}, 8);
            list.WriteImmediate(copies.GpuAddress() + 24, 9);  // is never skipped
            list.Call(slot::SetPredication, nullptr, 0, operation);
            list.Call(slot::CopyBufferRegion, {copies.Handle(), 32}, {copies.Handle(), 0}, 8);
            const sim::Gpu& gpu = Run(list);

            EXPECT_EQ(std::ranges::count(gpu.draws, 15u, &sim::Draw::vertexCount), runs);
            EXPECT_EQ(gpu.dispatches.size(), runs);
            EXPECT_EQ(sim::ReadTexels(app->device, target).back() != 0, runs);
            EXPECT_THAT(copies.Read(), ElementsAre(7, runs ? 7 : 0, runs ? 7 : 0, 9, 7));
        }
    }
}

TEST_F(Predication, HoldsInEveryTypeOfListAndEndsWithIt) {
    using Engines = ddi::CommandListEngines;
    const sim::Predicates predicates(app->device);
    for (const u32 engines : {Engines::Graphics, Engines::Compute, Engines::Copy}) {
        const ValueBuffer copies(app->device, {7, 0, 0});
        const sim::CommandList first(app->device, app->pool, ddi::CommandListType::Commands, engines);
        predicates.Set(first, false);
        first.Call(slot::CopyBufferRegion, {copies.Handle(), 8}, {copies.Handle(), 0}, 8);
        const sim::CommandAllocator allocator(app->device);
        const sim::CommandPool pool(app->device, allocator);
        const sim::CommandList next(app->device, pool);
        next.Call(slot::CopyBufferRegion, {copies.Handle(), 16}, {copies.Handle(), 0}, 8);
        Run({&first, &next});
        EXPECT_THAT(copies.Read(), ElementsAre(7, 0, 7)) << engines;
    }
}

TEST_F(Predication, SkipsNoQueriesAndRemainsInForceAfterTheirResolves) {
    constexpr u32 Count = 20;
    const Work work(*app);
    const sim::Predicates predicates(app->device);
    const sim::QueryHeap heap(app->device, {HeapType::Occlusion, Count});
    for (const bool runs : {false, true}) {
        const ValueBuffer results = ValueBuffer::For(app->device, Count + 1);
        const sim::CommandList list = NewList();
        // What the binary query finds is the opposite of the predicate.
        for (u32 i = 0; i < Count; ++i) list.Call(slot::BeginQuery, heap.Handle(), Query::Occlusion, i);
        if (!runs) work.Draw(list, 1);
        predicates.Set(list, runs);
        for (u32 i = 0; i < Count; ++i) list.Call(slot::EndQuery, heap.Handle(), Query::Occlusion, i);
        Resolve(list, heap, Query::Occlusion, 0, Count, results);
        Resolve(list, heap, Query::BinaryOcclusion, 0, 1, results, Count);
        work.Draw(list, 5);
        EXPECT_EQ(std::ranges::count(Run(list).draws, 15u, &sim::Draw::vertexCount), runs);
        EXPECT_THAT(results.Read(), testing::Each(runs ? 0u : 1u));
    }
}

}  // namespace
}  // namespace query_test
