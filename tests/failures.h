#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <stdexcept>

#include "sim/runtime/runtime.h"

// Failures in a part of a scenario. The fixture's FailEachCallback and FailEachAllocation are for whole ones.

namespace sim {

// Callbacks, allocations or other calls, and how a test makes one of them fail.
struct FailureKind {
    const char* name;
    std::function<void(u64 n)> begin;  // makes the n-th from now on fail
    std::function<bool()> end;         // cancels that, unless it has happened; returns whether it has
};

FailureKind FailingCallbacks(Runtime& runtime);
FailureKind FailingAllocations();  // of the driver
// Calls of a sibling module. `control` is that of its stand-in.
template <class Control>
FailureKind FailingCalls(const char* name, Control& control) {
    const auto left = std::make_shared<u64>();
    return {name,
            [&control, left](u64 n) {
                *left = n;
                control.onCall = [left](auto) {
                    if (*left != 0 && --*left == 0) throw std::runtime_error("as the test requested");
                };
            },
            [&control, left] {
                control.onCall = nullptr;
                return *left == 0;
            }};
}

// Calls `run(1)`, `run(2)` and so on. Each lets the n-th call or allocation in its part fail, and returns
// whether there was one. Ends when there was none, and returns how many there were.
template <class Run>
u64 FailEachInTurn(const FailureKind& kind, Run run) {
    for (u64 n = 1;; ++n) {
        const testing::ScopedTrace trace(__FILE__, __LINE__, testing::Message() << kind.name << ' ' << n);
        if (!run(n) || testing::Test::HasFailure()) return n - 1;
    }
}

}  // namespace sim
