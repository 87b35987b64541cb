#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "gpu/pool.h"
#include "platform/module.h"
#include "siblings/performance.h"

namespace BRIVO {

struct Device;
class PerformanceInterface;

// Memory for the results of a performance tool's queries.
class PerformanceCounterBuffer {
  public:
    PerformanceCounterBuffer(const Device& device, const siblings::PerformanceQueryRequest& request);

    const u32 count;
    const bool isRegistered;  // whether the module knows the queries; if not, they have no memory
    const siblings::PerformanceCommand::QueryMemory& Memory() const { return memory_; }

  private:
    GpuPool pool_;
    GpuPool::Owned block_;
    siblings::PerformanceCommand::QueryMemory memory_{};
};

// The tables of functions that a GPU performance tool may call. They are no part of the runtime's tables.
struct PerformanceCalls {
    const void* ofDevices;
    const void* ofLists;
    const void* ofBundles;
    const void* ofQueues;
};

// A device's interface to GPU performance tools. Off until such a tool has found the device and enabled it.
class PerformanceInterface {
  public:
    PerformanceInterface(const Device& device, const PerformanceCalls& calls);
    ~PerformanceInterface();
    PerformanceInterface(const PerformanceInterface&) = delete;
    PerformanceInterface& operator=(const PerformanceInterface&) = delete;

    bool IsOpened() const { return isOpened_; }
    bool IsEnabled() const { return isEnabled_; }
    void Enable(u64 toolContext);
    // Throws E_ACCESSDENIED while no tool has enabled it.
    void RequireEnabled() const;
    // Tells the tool that the device is being destroyed, and refuses its calls from then on.
    void Close() noexcept;

    // The functions of the module that knows the GPU's counters.
    const siblings::PerformanceEntries& Module() const { return entries_; }
    u64 Context() const { return context_; }

    u64 CreateHandle();
    HRESULT DestroyHandle(u64 handle);
    // Returns false for an unknown handle. Throws E_FAIL if the module refuses the submission.
    bool CheckSubmission(u64 handle) const;

    // What the tool can ask to be notified of, by the numbers that it uses. `Destroyed` is for lists and for
    // the device.
    enum Event : u32 { QueueCreated = 1, ListCreated = 2, Destroyed = 4 };
    void SetCallback(u32 event, u64 callback);
    // Ignores exceptions from the tool.
    void Notify(Event event, const HandleRecord* handle, u32 kind = 0) const noexcept;

  private:
    bool CreateContext();
    void OfferCalls(const PerformanceCalls& calls);

    const Device& device_;
    platform::Module counters_;
    platform::Module discovery_;
    siblings::PerformanceEntries entries_{};
    void* secondEntries_[8]{};
    u64 context_ = 0;
    siblings::PerformanceInterfaceBlock block_{};

    // The tool calls the driver on its own threads.
    std::atomic<bool> isOpened_ = false;
    std::atomic<bool> isEnabled_ = false;
    std::atomic<u64> toolContext_ = 0;
    std::atomic<siblings::PerformanceNotification*> callbacks_[Destroyed + 1]{};

    mutable std::mutex mutex_;  // guards handles_
    std::vector<u64> handles_;
};

}  // namespace BRIVO
