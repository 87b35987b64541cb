#include "tests/fixture.h"
#include "tests/random_draws.h"

// A call that runs out of memory reports that once and draws nothing. What it leaves half done does no harm:
// when the application repeats the call, all draws are right.

namespace {

class DrawFailures : public sim::ApplicationTest {
  protected:
    // `count` returns the number of callbacks or allocations since its last call; `fail` makes the n-th fail.
    void FailEachInTurn(const std::function<u64()>& count, const std::function<void(u64 n)>& fail) {
        const u64 all = RecordAndCheck(count, fail, 0);
        EXPECT_GT(all, 10u);
        for (u64 n = 1; n <= all && !HasFailure(); ++n) RecordAndCheck(count, fail, n);
    }

  private:
    u64 RecordAndCheck(const std::function<u64()>& count, const std::function<void(u64 n)>& fail, u64 n) {
        SCOPED_TRACE(n);
        StartOn();
        sim::RandomDraws caller(*app, 6);
        const sim::CommandList list = NewList();
        caller.Begin(list);
        std::vector<HRESULT> errors;
        count();
        if (n != 0) fail(n);
        for (int i = 0; i < 250; ++i) {
            const sim::RandomDraws::Call call = caller.Next();
            call(list);
            for (const HRESULT error : list.TakeErrors()) {
                errors.push_back(error);
                call(list);
            }
        }
        const u64 done = count();
        EXPECT_EQ(errors, std::vector(n != 0, E_OUTOFMEMORY));
        caller.Check(Run(list).draws);
        return done;
    }
};

TEST_F(DrawFailures, OfEachCallbackDoNoHarm) {
    u64 last = 0;
    FailEachInTurn(
        [&] { return runtime.FallibleCallCount() - std::exchange(last, runtime.FallibleCallCount()); },
        [&](u64 n) { runtime.FailAny(n); });
}

TEST_F(DrawFailures, OfEachAllocationDoNoHarm) {
    FailEachInTurn(sim::TakeAllocationCount, sim::FailAllocation);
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
