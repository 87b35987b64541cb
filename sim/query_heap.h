#pragma once

#include "sim/device.h"

namespace sim {

// What goes wrong with it is reported for the device.
class QueryHeap {
  public:
    QueryHeap(const Device& device, const ddi::QueryHeapDescription& description)
        : device_(device), memory_(device.Call(slot::CalcPrivateQueryHeapSize, &description)) {
        device.Call(slot::CreateQueryHeap, &description, Handle());
    }
    ~QueryHeap() { device_.Call(slot::DestroyQueryHeap, Handle()); }
    QueryHeap(const QueryHeap&) = delete;
    QueryHeap& operator=(const QueryHeap&) = delete;

    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }

  private:
    const Device& device_;
    PrivateMemory memory_;
};

}  // namespace sim
