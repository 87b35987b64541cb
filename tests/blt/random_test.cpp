#include "tests/aliased_textures.h"
#include "tests/fixture.h"
#include "tests/model_targets.h"
#include "tests/predicates.h"
#include "tests/random_draws.h"
#include "tests/shader_copies.h"
#include "tests/surface_draws.h"
#include "tests/target_views.h"

namespace sim {
namespace {

class RandomSequence : public ApplicationTest, public testing::WithParamInterface<u32> {};

TEST_P(RandomSequence, AgreesWithThePlainModel) {
    RandomTransfers transfers(*app, GetParam(), 4);
    AddTargetOperations(transfers);
    AddShaderCopies(transfers);
    AddAliasedTextures(transfers);
    AddSurfaceDraws(transfers);
    const CommandList list = NewList();
    for (u32 round = 0; round < 3; ++round) {
        // Many lists are short, and each reuses the memory of the one before it.
        for (u32 i = 0; i < 8; ++i) {
            for (u32 calls = transfers.Below(2) == 0 ? 1 : transfers.Below(16); calls != 0; --calls)
                transfers.RecordOne(list);
            Run(list);
            transfers.states.Decay();
            app->allocator.Reset();
            list.Reset(app->pool);
        }
        ASSERT_THAT(runtime.TakeProblems(), testing::IsEmpty());
        ASSERT_THAT(transfers.Differences(), testing::IsEmpty()) << "in round " << round;
    }
}

using PredicatedTransfers = ApplicationTest;

TEST_F(PredicatedTransfers, RunOnlyWhenThePredicateLetsThem) {
    const Predicates predicates(app->device);
    for (u32 seed = 400; seed < 403; ++seed) {
        RandomTransfers transfers(*app, seed);
        AddTargetOperations(transfers);
        AddShaderCopies(transfers);
        const CommandList list = NewList();
        for (const bool runsWork : {false, true, false}) {
            std::map<ModelResource*, std::vector<ModelSubresource>> before;
            for (auto* kind : {&transfers.buffers, &transfers.textures}) {
                for (ModelResource& resource : *kind) before[&resource] = resource.subresources;
            }
            predicates.Set(list, runsWork);
            for (u32 i = 0; i < 30; ++i) transfers.RecordOne(list);
            if (runsWork) continue;
            for (auto& [resource, subresources] : before) resource->subresources = subresources;
        }
        Run(list);
        EXPECT_THAT(transfers.Differences(), testing::IsEmpty()) << seed;
    }
}

using ComputeAndCopyLists = ApplicationTest;

TEST_F(ComputeAndCopyLists, AgreeWithThePlainModel) {
    using Engines = ddi::CommandListEngines;
    using State = ddi::ResourceState;
    for (const u32 engines : {Engines::Compute, Engines::Copy}) {
        SCOPED_TRACE(engines);
        RandomTransfers transfers(*app, 200 + engines);
        AddShaderCopies(transfers);
        transfers.states.isOnCopyQueue = engines == Engines::Copy;
        if (engines == Engines::Copy) transfers.operations.resize(RandomTransfers::CopyCount);
        const CommandList list(app->device, app->pool, ddi::CommandListType::Commands, engines);
        for (u32 i = 0; i < 60; ++i) {
            transfers.RecordOne(list);
            // Barriers are allowed on copy queues too.
            if (engines == Engines::Copy)
                Transition(list, transfers.OneOf(transfers.buffers).resource, State::CopyDestination,
                           State::Common);
        }
        EXPECT_THAT(Run(list).draws, testing::Not(testing::IsEmpty()));
        EXPECT_THAT(transfers.Differences(), testing::IsEmpty());
    }
}

using RecordingTransfers = ApplicationTest;

TEST_F(RecordingTransfers, AllocatesNothingInTheSecondFrame) {
    RandomTransfers transfers(*app, 300);
    AddTargetOperations(transfers);
    AddShaderCopies(transfers);
    const CommandList list = NewList();
    for (const bool isFirst : {true, false}) {
        transfers.random.seed(1);
        TakeAllocationCount();
        const u64 callbacks = runtime.FallibleCallCount();
        for (u32 i = 0; i < 200; ++i) transfers.RecordOne(list);
        EXPECT_EQ(TakeAllocationCount() != 0, isFirst);
        EXPECT_EQ(runtime.FallibleCallCount() != callbacks, isFirst);
        transfers.states.ReturnToCommonState(list);
        list.Close();
        EXPECT_THAT(list.TakeErrors(), testing::IsEmpty());
        app->allocator.Reset();
        list.Reset(app->pool);
    }
}

using DrawsAmongTransfers = ApplicationTest;

TEST_F(DrawsAmongTransfers, KeepTheirState) {
    RandomTransfers transfers(*app, 100, 2);
    AddTargetOperations(transfers);
    RandomDraws caller(*app, 100);
    const CommandList list = NewList();
    caller.Begin(list);
    for (u32 i = 0; i < 600; ++i) {
        caller.Next()(list);
        if (transfers.Below(4) == 0) transfers.RecordOne(list);
    }
    caller.Check(Run(list).draws);
    EXPECT_THAT(transfers.Differences(), testing::IsEmpty());
}

// RANDOM_TRANSFERS_SEEDS=200 in the environment runs more seeds than by default.
u32 SeedCount() {
    const char* wanted = std::getenv("RANDOM_TRANSFERS_SEEDS");
    return wanted != nullptr ? static_cast<u32>(std::stoul(wanted)) : 48;
}

INSTANTIATE_TEST_SUITE_P(, RandomSequence, testing::Range(0u, SeedCount()));

}  // namespace
}  // namespace sim
