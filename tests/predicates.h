#pragma once

#include "sim/slots.h"
#include "tests/compute.h"

namespace sim {

// A buffer to predicate on, for tests that only care whether work runs.
class Predicates {
  public:
    explicit Predicates(const Device& device) : zero_(device, DescribeBuffer(sizeof(u64))) {
        WriteDwords(device, zero_, {0, 0});
    }

    void Set(const CommandList& list, bool runsWork) const {
        using enum ddi::PredicationOperation;
        list.Call(slot::SetPredication, zero_.Handle(), 0, runsWork ? NotEqualZero : EqualZero);
    }

  private:
    Resource zero_;
};

}  // namespace sim
