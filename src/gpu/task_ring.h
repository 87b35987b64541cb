#pragma once

#include <array>
#include <atomic>
#include <deque>
#include <mutex>

#include "ddi/callbacks.h"

namespace BRIVO {

// Work that may run in the background, on the runtime's threads. The runtime calls back once for each
// accepted task. Each callback runs or discards the next task.
class DeviceTaskRing {
  public:
    using Routine = void(void* context);
    // Shader compiles run before ordinary tasks.
    enum class Queue { Compile, Ordinary };

    DeviceTaskRing(const ddi::CoreLayerCallbacks& callbacks, u64 runtimeDevice)
        : callbacks_(callbacks), runtimeDevice_(runtimeDevice) {}
    // Discards the tasks that are still waiting.
    ~DeviceTaskRing();
    DeviceTaskRing(const DeviceTaskRing&) = delete;
    DeviceTaskRing& operator=(const DeviceTaskRing&) = delete;

    // The runtime's background processing mode. In modes 2 and 3 every task is refused; a device starts in 3.
    void SetMode(u32 mode) { mode_ = mode; }
    bool TakesWork() const {
        const u32 mode = mode_;
        return mode != 2 && mode != 3;
    }

    // Returns false if the task is refused. Otherwise exactly one of the routines is called with `context`,
    // possibly before this returns. Never call this while holding a lock that they take.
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
