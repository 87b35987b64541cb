#include <thread>

#include "tests/fixture.h"
#include "tests/frame/random_recorder.h"

// Tests all features together. The seed determines all that is recorded, but not the order in which the
// threads run. RANDOM_APPLICATION_SEEDS=500 in the environment runs more seeds than by default.

namespace frame_test {
namespace {

u32 SeedCount() {
    const char* wanted = std::getenv("RANDOM_APPLICATION_SEEDS");
    return wanted != nullptr ? static_cast<u32>(std::stoul(wanted)) : 4;
}

// An adapter with a random choice of switches that change what lists and queues write, but no results.
sim::FrontEnd RandomAdapter(u32 seed) {
    using enum sim::Switch;
    std::mt19937 random(seed);
    sim::FrontEnd frontEnd;
    for (const sim::Switch each : {HardwareQueues,
                                   TileUpdatesInBatches,
                                   TileUpdatesThroughTable,
                                   FenceOnTileUpdate,
                                   ConstantsNeedBindingTableCommand,
                                   RenewsPixelPushConstants,
                                   ShiftsFirstPushConstants,
                                   FrontEndStateOnSelect,
                                   WriteFlushBeforeCompute,
                                   ScratchAtomicBeforeKernels,
                                   RegisterBracketAroundWalker,
                                   FlushAfterWalker,
                                   FlushBeforeGeometryShader,
                                   EmptyFlushFirst,
                                   FenceOnVertexFetchInvalidate,
                                   ResolvesAtPresent,
                                   SystemRoutine,
                                   WideAddresses,
                                   DomainShaderCacheOff,
                                   DummyPixelConstantRead,
                                   RestrictsCompression,
                                   CompressionFeature,
                                   TextureCacheBypass,
                                   SelectsMissingChannels,
                                   CutsVolumesToView}) {
        frontEnd.With(each, random() % 2 == 0);
    }
    return frontEnd;
}

class RandomApplicationThreads : public sim::ApplicationTest, public testing::WithParamInterface<u32> {};

TEST_P(RandomApplicationThreads, AgreesWithAllModels) {
    constexpr u32 Threads = RandomApplication::Threads, Rounds = 2;
    const u32 seed = GetParam();
    const bool hasMultisampling = base::Bit(seed, 0), isGpuLate = base::Bit(seed, 1);
    sim::ChoosePasses({.antiAliases = true, .sharpens = true});
    StartOn(RandomAdapter(seed));
    if (seed % 3 != 0) {  // final builds replace the quick ones, at once or in the second round
        using enum sim::Runtime::Background;
        runtime.background = seed % 3 == 1 ? RunAtOnce : Keep;
        sim::ProvideShaderCache(app->device);
        app->device.SetBackgroundProcessingMode(0);
    }
    RandomApplication application{*app, hasMultisampling, seed};
    std::deque<FencedQueue> queues;
    std::deque<RandomRecorder> recorders;
    for (u32 i = 0; i < Threads; ++i) {
        queues.emplace_back(app->device);
        recorders.emplace_back(application, i);
    }

    for (u32 round = 0; round < Rounds && !HasFailure(); ++round) {
        const sim::CommandList clears = NewList();
        for (SlicedTexture& texture : application.slicedTextures) texture.Clear(app->device, clears);
        Run(clears);
        frame::WaitForGpu(app->device);

        runtime.kernel.gpu.ClearLog();
        runtime.kernel.isGpuPaused = isGpuLate;
        runtime.kernel.isPagingSlow = round == seed / 4 % Rounds;
        {
            std::vector<std::jthread> threads;
            for (u32 i = 0; i < Threads; ++i) {
                // In the second round, each thread gets the queue that another one has used.
                const FencedQueue& queue = queues[(i + round) % Threads];
                const u32 turn = round * RandomRecorder::TurnsInRound * Threads + i;
                threads.emplace_back(
                    [&, i, turn] { recorders[i].RecordAndExecute(queue, {turn, turn + Threads}); });
            }
        }
        runtime.kernel.isGpuPaused = runtime.kernel.isPagingSlow = false;
        frame::WaitForGpu(app->device);
        ASSERT_THAT(runtime.TakeProblems(), testing::IsEmpty());

        const std::vector<sim::Draw> draws = runtime.kernel.gpu.draws;
        for (u32 i = 0; i < Threads && !HasFailure(); ++i) {
            SCOPED_TRACE(testing::Message() << "round " << round << ", thread " << i);
            recorders[i].Check(draws);
        }
        EXPECT_THAT(application.shared.Differences(), testing::IsEmpty()) << "round " << round;
        for (SlicedTexture& texture : application.slicedTextures)
            EXPECT_EQ(texture.FirstDifference(), "") << "round " << round;
        runtime.RunBackgroundWork();
    }
}

INSTANTIATE_TEST_SUITE_P(, RandomApplicationThreads, testing::Range(0u, SeedCount()));

}  // namespace
}  // namespace frame_test
