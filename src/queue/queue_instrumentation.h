#pragma once

#include <optional>
#include <span>

#include "core/monitored_fence.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Tells the instrumentation tool, if there is one, which lists a queue runs and when they are done.
class QueueInstrumentation {
  public:
    QueueInstrumentation(const Device& device, const EngineContext& context);
    ~QueueInstrumentation();
    QueueInstrumentation(const QueueInstrumentation&) = delete;
    QueueInstrumentation& operator=(const QueueInstrumentation&) = delete;

    void Announce(std::span<const HandleRecord* const> lists) const;
    // Has the GPU signal the queue's fence after all that was submitted.
    void NotifyInstrumentationOfSubmit();

  private:
    const Device& device_;
    const EngineContext& context_;
    const u64 queue_;  // the number by which the tool knows the queue
    std::optional<MonitoredFence> fence_;
    u64 nextValue_ = 1;
};

}  // namespace BRIVO
