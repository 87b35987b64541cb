#include "tests/fixture.h"
#include "tests/random_transfers.h"

namespace sim {
namespace {

class RandomSequence : public ApplicationTest, public testing::WithParamInterface<u32> {};

TEST_P(RandomSequence, AgreesWithThePlainModel) {
    RandomTransfers transfers(*app, GetParam());
    for (u32 round = 0; round < 3; ++round) {
        const CommandList list = NewList();
        for (u32 i = 0; i < 40; ++i) transfers.RecordOne(list);
        Run(list);
        ASSERT_THAT(runtime.TakeProblems(), testing::IsEmpty());
        ASSERT_THAT(transfers.Differences(), testing::IsEmpty()) << "in round " << round;
    }
}

INSTANTIATE_TEST_SUITE_P(, RandomSequence, testing::Range(0u, 16u));

}  // namespace
}  // namespace sim
