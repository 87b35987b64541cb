#pragma once

#include <array>
#include <optional>

#include "core/monitored_fence.h"
#include "queue/engine_context.h"

namespace BRIVO {

// The contexts of a queue, and which of them runs each kind of work. This GPU has only the first one, which
// runs all work but that for the copy engine.
class QueueEngines {
  public:
    // `runtimeQueue` is the runtime's handle of the queue, or 0 if it gave none.
    QueueEngines(const Device& device, u64 runtimeQueue, u8 queueFlag);

    // Throws E_INVALIDARG if there is no context for this kind of work.
    EngineContext& ContextOf(BufferKind kind);
    // Returns the context for the next submission. If the last submission went to another context, this one
    // waits for it.
    EngineContext& Enter(BufferKind kind);
    BufferKind LastKind() const { return lastKind_; }

    void DestroyContexts() noexcept {
        for (std::optional<EngineContext>& context : contexts_) context.reset();
    }

  private:
    std::array<std::optional<EngineContext>, 3> contexts_;
    const MonitoredFence synchronization_;
    u64 lastValue_ = 0;
    BufferKind lastKind_ = BufferKind::Graphics;
};

}  // namespace BRIVO
