#pragma once

#include <mutex>
#include <optional>
#include <span>
#include <unordered_map>

#include "ddi/front_end_block.h"
#include "siblings/vtrak.h"

namespace BRIVO {

struct Device;
class MonitoredFence;

// The GPU instrumentation tool, if it was in the process when the adapter opened.
class Instrumentation {
  public:
    explicit Instrumentation(const ddi::FrontEndAdapterBlock& block);

    bool IsAttached() const { return isAttached_; }
    u64 Context() const { return context_; }
    // The tool's functions. All are null without a tool.
    const siblings::VtrakEntries& Tool() const { return entries_; }

    // Returns a serial for a pipeline state or a kernel of a meta-command. Both count together, so that the
    // tool can tell them apart.
    static u64 NextSerial();
    // The tool's identifier for a compute kernel, from the serial of its pipeline state or meta-command.
    static u64 ComputeKernelIdentifier(u64 serial) { return serial * 16 + 8; }
    void ReportKernelToInstrumentation(Device& device, u64 serial, u32 kind, u32 simdWidth, u64 identifier,
                                       std::span<const u8> code) const;
    // Tells the tool of a draw or a dispatch: of its pipeline state, its list, and its number in that list.
    void NotifyInstrumentationOfDraw(Device& device, u64 pipeline, u64 list, u64 number) const;
    // Returns the start of the kernel that the tool wants to run instead of `kernel`, if there is one.
    std::optional<u32> SubstituteKernel(Device& device, u64 kernel, u64 pipeline, u64 list, u64 number) const;

    // Registers a queue's fence, so that the tool can wait for the queue's work.
    void AddQueue(u64 queue, const MonitoredFence& fence);
    void RemoveQueue(u64 queue);

    // Both return false for an unknown queue or a failed wait. HasQueueReached writes its result to `answer`.
    bool WaitForQueue(const Device& device, u64 queue, u64 fenceValue);
    bool HasQueueReached(u64 queue, u64 fenceValue, bool* answer);

  private:
    bool isAttached_ = false;
    siblings::VtrakEntries entries_{};
    u64 context_ = 0;
    std::mutex mutex_;
    std::unordered_map<u64, const MonitoredFence*> queues_;
};

}  // namespace BRIVO
