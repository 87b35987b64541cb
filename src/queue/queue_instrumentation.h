#pragma once

#include <optional>
#include <span>

#include "core/monitored_fence.h"
#include "queue/engine_context.h"

namespace BRIVO {

// What the instrumentation tool is told of a queue: which lists it runs, and when they are done. Nothing
// happens without a tool.
class QueueInstrumentation {
  public:
    QueueInstrumentation(const Device& device, const EngineContext& context);
    ~QueueInstrumentation();
    QueueInstrumentation(const QueueInstrumentation&) = delete;
    QueueInstrumentation& operator=(const QueueInstrumentation&) = delete;

    void Announce(std::span<const HandleRecord* const> lists) const;
    // Raises the queue's fence behind all that was submitted.
    void NotifyInstrumentationOfSubmit();

  private:
    const Device& device_;
    const EngineContext& context_;
    const u64 queue_;  // the tool's name of the queue
    std::optional<MonitoredFence> fence_;
    u64 nextValue_ = 1;
};

}  // namespace BRIVO
