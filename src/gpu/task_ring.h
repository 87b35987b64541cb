#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <mutex>

#include "ddi/callbacks.h"

namespace BRIVO {

// Work that may run in the background, on threads of the runtime's. For each task that was accepted the
// runtime calls once, and has the oldest task run or discarded.
class DeviceTaskRing {
  public:
    using Routine = void(void* context);
    // Shader compiles go first.
    enum class Queue { Compile, Ordinary };

    DeviceTaskRing(const ddi::CoreLayerCallbacks& callbacks, u64 runtimeDevice)
        : callbacks_(callbacks), runtimeDevice_(runtimeDevice) {}
    // Discards what is still waiting.
    ~DeviceTaskRing();
    DeviceTaskRing(const DeviceTaskRing&) = delete;
    DeviceTaskRing& operator=(const DeviceTaskRing&) = delete;

    // The runtime's background processing mode. In modes 2 and 3 every task is refused; a device starts in 3.
    void SetMode(u32 mode) { mode_ = mode; }
    bool TakesWork() const {
        const u32 mode = mode_;
        return mode != 2 && mode != 3;
    }

    // Exactly one of the routines is then called with `context`, maybe before this returns. False: refused,
    // none of them is called. Never call this with a lock that they take.
    bool RequestDeviceTask(Queue queue, Routine* run, Routine* discard, void* context);

  private:
    struct DeviceTask {
        u64 serial;
        Routine* run;
        Routine* discard;
        void* context;
    };

    std::deque<DeviceTask>& QueueOf(Queue queue) { return queues_[static_cast<std::size_t>(queue)]; }
    static void RunNextDeviceTask(void* ring);
    static void DiscardNextDeviceTask(void* ring);
    bool TakeNextDeviceTask(DeviceTask& task);
    bool CancelDeviceTask(Queue queue, u64 serial);

    const ddi::CoreLayerCallbacks& callbacks_;
    const u64 runtimeDevice_;
    std::atomic<u32> mode_ = 3;
    std::mutex mutex_;
    std::array<std::deque<DeviceTask>, 2> queues_;  // by Queue
    u64 lastSerial_ = 0;
};

}  // namespace BRIVO
