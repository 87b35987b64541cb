#pragma once

#include <array>
#include <optional>

#include "core/monitored_fence.h"
#include "gpu/command_buffer.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Commands of the driver's own, which a queue runs between those of the application.
//
// Memory is used again when the GPU is done with all of a record. A GPU that is always behind is never done
// with the newest one, so three records take turns. None is waited for: the queue may itself be waiting for
// something that the calling thread has yet to do.
class InternalBatch {
  public:
    explicit InternalBatch(const Device& device);

    // What is written from here on belongs to the next batch.
    CommandBuffer& BeginInternalBatch();
    void SubmitInternalBatch(EngineContext& context, const SubmitPrivateData& privateData);
    void Wait() const { Current().fence.WaitFor(Current().lastValue); }
    const GpuPool& Memory() const { return pool_; }

    // The fence gets the value behind this one at the end of the batch that has begun.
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
        u64 lastSignalled = 0;  // less where the signal behind that batch failed
    };
    const InternalBatchRecord& Current() const { return records_[current_]; }

    GpuPool pool_;
    std::array<InternalBatchRecord, 3> records_;
    std::size_t current_ = 0;
    std::optional<BatchSegment> open_;
};

}  // namespace BRIVO
