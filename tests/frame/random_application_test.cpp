#include <thread>

#include "tests/fixture.h"
#include "tests/frame/random_recorder.h"

// Where the features meet. The seed decides all that is recorded; only the order of the threads is left open.

namespace frame_test {
namespace {

class RandomApplicationThreads : public sim::ApplicationTest, public testing::WithParamInterface<u32> {};

TEST_P(RandomApplicationThreads, AgreesWithAllModels) {
    constexpr u32 Threads = 3, Rounds = 2;
    const u32 seed = GetParam();
    StartOn(sim::FrontEnd().With(sim::Switch::HardwareQueues, base::Bit(seed, 0)));
    const bool isGpuLate = base::Bit(seed, 1);
    std::deque<sim::CommandQueue> queues;
    std::deque<RandomRecorder> recorders;
    for (u32 i = 0; i < Threads; ++i) {
        queues.emplace_back(app->device);
        recorders.emplace_back(*app, seed * Threads + i);
    }

    for (u32 round = 0; round < Rounds && !HasFailure(); ++round) {
        runtime.kernel.gpu.Forget();
        runtime.kernel.isGpuHeld = isGpuLate;
        {
            // Each finds in its queue the state that another has left there.
            std::vector<std::jthread> threads;
            for (u32 i = 0; i < Threads; ++i)
                threads.emplace_back(
                    [&, i] { recorders[i].RecordAndExecute(queues[(i + round) % Threads]); });
        }
        runtime.kernel.isGpuHeld = false;
        frame::WaitForGpu(app->device);
        ASSERT_THAT(runtime.TakeProblems(), testing::IsEmpty());

        const std::vector<sim::Draw> draws = runtime.kernel.gpu.draws;
        for (u32 i = 0; i < Threads && !HasFailure(); ++i) {
            SCOPED_TRACE(testing::Message() << "round " << round << ", thread " << i);
            recorders[i].Check(draws);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, RandomApplicationThreads, testing::Range(0u, 4u));

}  // namespace
}  // namespace frame_test
