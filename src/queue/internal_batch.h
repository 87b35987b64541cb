#pragma once

#include <optional>

#include "core/monitored_fence.h"
#include "gpu/command_buffer.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Commands of the driver's own, which a queue runs between those of the application. The memory is used again
// when the GPU is done with it.
class InternalBatch {
  public:
    explicit InternalBatch(const Device& device);

    // What is written from here on belongs to the next batch.
    CommandBuffer& BeginInternalBatch();
    void SubmitInternalBatch(EngineContext& context, const SubmitPrivateData& privateData);
    void Wait() const { fence_.WaitFor(lastValue_); }
    const GpuPool& Memory() const { return pool_; }

    // The fence gets this value at the end of the last batch.
    u32 Fence() const { return fence_.Handle(); }
    u64 LastValue() const { return lastValue_; }

  private:
    GpuPool pool_;
    CommandBuffer commands_;
    std::optional<BatchSegment> open_;
    MonitoredFence fence_;
    u64 lastValue_ = 0;
};

}  // namespace BRIVO
