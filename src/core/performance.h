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
    const bool isRegistered;  // with the module; else there is no memory either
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

// A device's side of the GPU performance tools. Off until such a tool has found the device and enabled it.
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
    // Tells the tool that the device ends, and takes no call of it afterwards.
    void Close() noexcept;

    // The functions of the module that knows the GPU's counters.
    const siblings::PerformanceEntries& Module() const { return entries_; }
    u64 Context() const { return context_; }

    u64 CreateHandle();
    HRESULT DestroyHandle(u64 handle);
    // False for a handle that is not there; throws E_FAIL when the module refuses the submission.
    bool CheckSubmission(u64 handle) const;

    // Whom the tool wants to be called, by the number that it uses.
    enum Event : u32 { QueueCreated = 1, ListCreated = 2, Destroyed = 4 };  // a list, or the device
    void SetCallback(u32 event, u64 callback);
    // What the tool throws is not a failure of the driver's work, which is done.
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

    // The tool calls on threads of its own.
    std::atomic<bool> isOpened_ = false;
    std::atomic<bool> isEnabled_ = false;
    std::atomic<u64> toolContext_ = 0;
    std::atomic<siblings::PerformanceNotification*> callbacks_[Destroyed + 1]{};

    mutable std::mutex mutex_;  // guards handles_
    std::vector<u64> handles_;
};

}  // namespace BRIVO
