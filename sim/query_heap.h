#pragma once

#include "sim/device.h"
#include "sim/slots.h"

namespace sim {

// If its creation fails, the driver both returns the error and reports it for the device.
class QueryHeap {
  public:
    QueryHeap(const Device& device, ddi::QueryHeapDescription description)
        : device_(device), memory_(device.Call(slot::CalcPrivateQueryHeapSize, &description)) {
        description.nodeMask = FirstNode;
        result_ = device.Call(slot::CreateQueryHeap, &description, Handle());
    }
    ~QueryHeap() { device_.Call(slot::DestroyQueryHeap, Handle()); }
    QueryHeap(const QueryHeap&) = delete;
    QueryHeap& operator=(const QueryHeap&) = delete;

    HRESULT Result() const { return result_; }
    BRIVO::HandleRecord* Handle() const { return memory_.Handle(); }

  private:
    const Device& device_;
    PrivateMemory memory_;
    HRESULT result_;
};

}  // namespace sim
