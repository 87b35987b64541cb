#include "tests/failures.h"
#include "tests/fixture.h"
#include "tests/random_draws.h"

// A call that runs out of memory reports that once and draws nothing. What it leaves half done does no harm:
// when the application repeats the call, all draws are right.

namespace {

class DrawFailures : public sim::ApplicationTest {
  protected:
    void FailEach(const sim::FailureKind& kind) {
        EXPECT_GT(sim::FailEachInTurn(kind, [&](u64 n) { return RecordAndCheck(kind, n); }), 10u);
    }

  private:
    // Returns whether there was an n-th failure.
    bool RecordAndCheck(const sim::FailureKind& kind, u64 n) {
        StartOn();
        sim::RandomDraws caller(*app, 6);
        const sim::CommandList list = NewList();
        caller.Begin(list);
        std::vector<HRESULT> errors;
        kind.begin(n);
        for (int i = 0; i < 250; ++i) {
            const sim::RandomDraws::Call call = caller.Next();
            call(list);
            for (const HRESULT error : list.TakeErrors()) {
                errors.push_back(error);
                call(list);
            }
        }
        const bool hasFailed = kind.end();
        EXPECT_EQ(errors, std::vector(hasFailed, E_OUTOFMEMORY));
        caller.Check(Run(list).draws);
        return hasFailed;
    }
};

TEST_F(DrawFailures, OfEachCallbackDoNoHarm) {
    FailEach(sim::FailingCallbacks(runtime));
}

TEST_F(DrawFailures, OfEachAllocationDoNoHarm) {
    FailEach(sim::FailingAllocations());
}

TEST_F(DrawFailures, NoneCanHappenInTheSecondFrame) {
    sim::RandomDraws caller(*app, 7);
    std::vector<sim::RandomDraws::Call> calls(1000);
    std::ranges::generate(calls, [&] { return caller.Next(); });
    const sim::CommandList list = NewList();
    for (const bool isFirst : {true, false}) {
        sim::TakeAllocationCount();
        const u64 callbacks = runtime.FallibleCallCount();
        caller.Begin(list);
        for (const sim::RandomDraws::Call& call : calls) call(list);
        EXPECT_EQ(sim::TakeAllocationCount() != 0, isFirst);
        EXPECT_EQ(runtime.FallibleCallCount() != callbacks, isFirst);
        list.Close();
        app->allocator.Reset();
        list.Reset(app->pool);
    }
}

}  // namespace
