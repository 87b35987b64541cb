#pragma once

#include "core/device.h"

namespace BRIVO {

// A value that the GPU raises and that both sides can wait for.
class MonitoredFence {
  public:
    explicit MonitoredFence(const Device& device);
    ~MonitoredFence();
    MonitoredFence(const MonitoredFence&) = delete;
    MonitoredFence& operator=(const MonitoredFence&) = delete;

    u32 Handle() const { return fence_.fence; }
    bool HasReached(u64 value) const { return *fence_.value >= value; }
    void WaitFor(u64 value) const;

  private:
    const Device& device_;
    ddi::CreateFenceArguments fence_;
};

}  // namespace BRIVO
