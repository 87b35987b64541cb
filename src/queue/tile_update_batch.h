#pragma once

#include <array>

#include "core/monitored_fence.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Collects changes of page tables for the device's translation table, which takes many at a time.
//
// The changes are made outside the queue's context, and a fence keeps them in order with its submissions: the
// context signals a value, each list of changes waits for the newest value and signals the next one, and the
// context waits for the last. Without `fenceOnTileUpdate` nothing waits: the queue's internal batch orders
// the changes instead.
class TileUpdateBatch {
  public:
    explicit TileUpdateBatch(const Device& device);
    ~TileUpdateBatch();

    // Starts with empty lists. The changes take place among the work of `context`.
    void Begin(const EngineContext& context);
    // Adds an operation that maps, unmaps or copies pages. Before that, hands full lists over to the
    // translation table.
    void Append(const siblings::SkmMappingOperation& operation);
    // Hands over what is left. Without any change, the fence is not touched.
    void FinishTileUpdateBatch();

  private:
    struct List;
    using Lists = std::array<List, 2>;

    void Append(u32 list, const siblings::SkmTileUpdate& update, u64 driverProtection, const void* tag);
    // Hands over the lists that have at least this many entries, if there are any.
    void FlushTileUpdateBatch(u32 minCount);
    HRESULT HandOver(List& list);
    void AwaitChanges();

    const Device& device_;
    const MonitoredFence fence_;
    u64 nextValue_ = 1;
    bool isWaitMissing_ = false;
    const EngineContext* context_ = nullptr;
    std::unique_ptr<Lists> lists_;  // large, and most queues never map a tile
};

}  // namespace BRIVO
