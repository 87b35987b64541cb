#pragma once

#include "base/types.h"

// Counts the driver's own allocations with `new`, and makes chosen ones fail. allocations.cpp replaces the
// operators for the whole program and the modules that it loads. Only AllocationWatch also counts what is
// allocated outside the driver.

namespace sim {

// While an object of this class exists, its thread counts as being inside the driver.
class InsideDriver {
  public:
    explicit InsideDriver(bool inside = true);
    ~InsideDriver();
    InsideDriver(const InsideDriver&) = delete;
    InsideDriver& operator=(const InsideDriver&) = delete;

  private:
    bool before_;
};

// While an object of this class exists, its thread counts as outside the driver again: in a callback.
class OutsideDriver : InsideDriver {
  public:
    OutsideDriver() : InsideDriver(false) {}
};

// How many allocations the driver has made since the last call.
u64 TakeAllocationCount();
// Makes the driver's n-th allocation from now throw std::bad_alloc; 0 cancels that. Returns whether the
// failure that was planned before was still to come.
bool FailAllocation(u64 n);

// While an object of this class exists, counts the allocations of the whole program, less those that were
// freed. Use one at a time.
class AllocationWatch {
  public:
    AllocationWatch();
    ~AllocationWatch();
    AllocationWatch(const AllocationWatch&) = delete;
    AllocationWatch& operator=(const AllocationWatch&) = delete;

    i64 Growth() const;
};

}  // namespace sim
