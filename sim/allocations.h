#pragma once

#include "base/types.h"

// The driver's own allocations with `new`. The replaced operators of this file's implementation serve the
// whole program and the modules that it loads; only what a thread allocates inside the driver is counted.

namespace sim {

// This thread is inside the driver while one lives.
class InsideDriver {
  public:
    explicit InsideDriver(bool inside = true);
    ~InsideDriver();
    InsideDriver(const InsideDriver&) = delete;
    InsideDriver& operator=(const InsideDriver&) = delete;

  private:
    bool before_;
};

// This thread has left the driver again, into what it calls.
class OutsideDriver : InsideDriver {
  public:
    OutsideDriver() : InsideDriver(false) {}
};

// How many allocations the driver has made since the last call.
u64 TakeAllocationCount();
// The n-th allocation of the driver from now throws std::bad_alloc; 0 ends that.
void FailAllocation(u64 n);

// What the whole program has allocated since then and not freed. One at a time.
class AllocationWatch {
  public:
    AllocationWatch();
    ~AllocationWatch();
    AllocationWatch(const AllocationWatch&) = delete;
    AllocationWatch& operator=(const AllocationWatch&) = delete;

    i64 Growth() const;
};

}  // namespace sim
