#include "tests/failures.h"

#include "sim/allocations.h"

namespace sim {

FailureKind FailingCallbacks(Runtime& runtime) {
    return {"callback", [&runtime](u64 n) { runtime.FailAny(n); },
            [&runtime] { return !runtime.CancelFailures(); }};
}

FailureKind FailingAllocations() {
    return {"allocation", FailAllocation, [] { return !FailAllocation(0); }};
}

}  // namespace sim
