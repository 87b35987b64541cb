#pragma once

#include <array>
#include <optional>

#include "core/monitored_fence.h"
#include "gpu/command_buffer.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Commands of the driver's own, which a queue runs between those of the application.
//
// Each batch is written into one of three records. The memory of a record is reused once the GPU is done with
// all of its batches. A busy GPU may never be done with the newest record, so the records take turns. No
// batch waits for a free one: the queue may itself wait for something that the calling thread has yet to do.
class InternalBatch {
  public:
    explicit InternalBatch(const Device& device);

    // Begins the next batch, and returns the buffer for its commands.
    CommandBuffer& BeginInternalBatch();
    void SubmitInternalBatch(EngineContext& context, const SubmitPrivateData& privateData);
    void Wait() const { Current().fence.WaitFor(Current().lastValue); }
    const GpuPool& Memory() const { return pool_; }

    // The GPU raises this fence to `LastValue() + 1` at the end of the batch that has begun.
    u32 Fence() const { return Current().fence.Handle(); }
    u64 LastValue() const { return Current().lastValue; }

  private:
    struct InternalBatchRecord {
        InternalBatchRecord(const Device& device, GpuPool& pool) : fence(device) {
            commands.Initialize(pool);
        }
        bool IsIdle() const { return fence.HasReached(lastValue); }

        CommandBuffer commands;
        const MonitoredFence fence;
        u64 lastValue = 0;      // of the last batch that was submitted
        u64 lastSignalled = 0;  // lower than `lastValue` if the signal after that batch failed
    };
    const InternalBatchRecord& Current() const { return records_[current_]; }

    GpuPool pool_;
    std::array<InternalBatchRecord, 3> records_;
    std::size_t current_ = 0;
    std::optional<BatchSegment> open_;
};

}  // namespace BRIVO
