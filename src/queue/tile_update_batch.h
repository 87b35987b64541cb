#pragma once

#include <array>

#include "core/monitored_fence.h"
#include "queue/engine_context.h"

namespace BRIVO {

// Changes of page tables on their way to the device's translation table, which takes many at a time.
//
// They are not made by the queue's context. The tile-mapping fence puts them between its submissions: the
// context signals a value, each list of changes waits for one and signals the next, and the context waits for
// the last. Where the memory-layout module orders them through the queue's internal batch, nobody waits.
class TileUpdateBatch {
  public:
    explicit TileUpdateBatch(const Device& device);
    ~TileUpdateBatch();

    // Starts with empty lists. `context` is the one among whose work the changes take place.
    void Begin(const EngineContext& context);
    // An operation that maps, unmaps or copies pages. Full lists are handed over first.
    void Append(const siblings::SkmMappingOperation& operation);
    // Hands over what is left. Without any change, the fence is not touched.
    void FinishTileUpdateBatch();

  private:
    struct List;
    using Lists = std::array<List, 2>;

    void Append(u32 list, const siblings::SkmTileUpdate& update, u64 driverProtection, const void* tag);
    // Hands over the lists that have at least so many entries, if there are any.
    void FlushTileUpdateBatch(u32 leastCount);
    HRESULT HandOver(List& list);

    const Device& device_;
    const MonitoredFence fence_;
    u64 nextValue_ = 1;
    const EngineContext* context_ = nullptr;
    std::unique_ptr<Lists> lists_;  // large, and most queues never map a tile
};

}  // namespace BRIVO
