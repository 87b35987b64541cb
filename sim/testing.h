#pragma once

#include <gmock/gmock.h>

#include "sim/allocations.h"
#include "sim/machine.h"
#include "sim/runtime/runtime.h"

// Helpers for tests that use the simulator.

namespace sim {

// Expects that the driver has released everything and has done nothing wrong.
inline void ExpectClean(Runtime& runtime) {
    EXPECT_EQ(runtime.Alive(), "");
    EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
}

// Runs `scenario(Runtime&)` once without a failure, then once for each callback that can fail, with that one
// failing. The scenario must release everything that it creates: nothing may be alive after any run.
template <class Scenario>
void ForEachFailingCall(Scenario&& scenario, HRESULT result = E_OUTOFMEMORY) {
    u64 count = 0;
    for (u64 n = 0; n <= count; ++n) {
        Runtime runtime;
        if (n != 0) runtime.FailAny(n, result);
        const testing::ScopedTrace trace(__FILE__, __LINE__, "callback " + std::to_string(n) + " fails");
        scenario(runtime);
        if (n == 0) count = runtime.FallibleCallCount();
        SCOPED_TRACE("the failed call is " + runtime.FailedCall());
        ExpectClean(runtime);
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_GT(count, 0u) << "the scenario calls nothing that can fail";
}

// Like ForEachFailingCall, but makes the driver's own allocations fail.
template <class Scenario>
void ForEachFailingAllocation(Scenario&& scenario) {
    u64 count = 0;
    for (u64 n = 0; n <= count; ++n) {
        Runtime runtime;
        const testing::ScopedTrace trace(__FILE__, __LINE__, "allocation " + std::to_string(n) + " fails");
        TakeAllocationCount();
        FailAllocation(n);
        scenario(runtime);
        FailAllocation(0);
        if (n == 0) count = TakeAllocationCount();
        ExpectClean(runtime);
        if (testing::Test::HasFailure()) return;
    }
    EXPECT_GT(count, 0u) << "the scenario allocates nothing";
}

}  // namespace sim
