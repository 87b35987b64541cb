#pragma once

#include "core/device.h"

namespace BRIVO {

// A value that the GPU raises, and for which both the GPU and the CPU can wait.
class MonitoredFence {
  public:
    explicit MonitoredFence(const Device& device);
    ~MonitoredFence();
    MonitoredFence(const MonitoredFence&) = delete;
    MonitoredFence& operator=(const MonitoredFence&) = delete;

    u32 Handle() const { return fence_.fence; }
    // Whether the GPU has raised the fence to `value`. If so, memory that earlier work read can be reused.
    bool HasReached(u64 value) const { return __atomic_load_n(fence_.value, __ATOMIC_ACQUIRE) >= value; }
    void WaitFor(u64 value) const;

  private:
    const Device& device_;
    ddi::CreateFenceArguments fence_;
};

}  // namespace BRIVO
