#include "tests/fixture.h"
#include "tests/model_targets.h"
#include "tests/random_draws.h"

namespace sim {
namespace {

class RandomSequence : public ApplicationTest, public testing::WithParamInterface<u32> {};

TEST_P(RandomSequence, AgreesWithThePlainModel) {
    RandomTransfers transfers(*app, GetParam());
    AddTargetOperations(transfers);
    for (u32 round = 0; round < 3; ++round) {
        const CommandList list = NewList();
        for (u32 i = 0; i < 40; ++i) transfers.RecordOne(list);
        Run(list);
        ASSERT_THAT(runtime.TakeProblems(), testing::IsEmpty());
        ASSERT_THAT(transfers.Differences(), testing::IsEmpty()) << "in round " << round;
    }
}

using DrawsAmongTransfers = ApplicationTest;

TEST_F(DrawsAmongTransfers, FindAllTheirStateAgain) {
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

INSTANTIATE_TEST_SUITE_P(, RandomSequence, testing::Range(0u, 16u));

}  // namespace
}  // namespace sim
