#pragma once

#include "core/device.h"
#include "queue/marker_report.h"
#include "queue/submit_private_data.h"

namespace BRIVO {

// A context on the GPU, which runs its work in the order of submission. If the system has hardware queues,
// the work goes through one of them.
class EngineContext {
  public:
    // `runtimeQueue` is the runtime's handle of the queue, or 0 if it gave none.
    EngineContext(const Device& device, u64 runtimeQueue, u8 queueFlag);

    void SubmitBatch(u64 address, u32 length, const SubmitPrivateData& privateData,
                     const MarkerReport& markers = {});
    void WaitQueueFenceOnGpu(u32 fence, u64 value) const;
    void SignalQueueFenceOnGpu(u32 fence, u64 value) const;

    // The runtime's handles. That of the hardware queue is 0 if there is none.
    u64 ContextHandle() const { return handle_.context; }
    u64 HardwareQueue() const { return hardwareQueue_; }

  private:
    struct Handle {
        const Device& device;
        u64 runtimeQueue;
        u64 context = 0;
        ~Handle();
    };
    void CreateContext(u8 queueFlag);
    void CreateHardwareQueue();

    const Device& device_;
    u8 engineArea_[20]{};  // used by the kernel-mode driver
    Handle handle_;
    u64 hardwareQueue_ = 0;
    u64 nextProgressValue_ = 1;
};

}  // namespace BRIVO
