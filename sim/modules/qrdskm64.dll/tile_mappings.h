#pragma once

#include "siblings/skm.h"

namespace layout {

// Where a request for tiles goes: each step of it is the callback's to carry out.
struct MappingTarget {
    void* device;
    siblings::SkmBatchContext* context;
    siblings::SkmMappingCallback* callback;
    const siblings::SkmQueueCallbacks* queueCallbacks = nullptr;
};

// The GPU addresses of a reserved resource, without pages behind them.
HRESULT ReserveRange(const MappingTarget& target, siblings::SkmResourceInfo* layout);
HRESULT ReleaseRange(const MappingTarget& target, siblings::SkmResourceInfo* layout);

HRESULT UpdateTiles(const MappingTarget& target, const siblings::SkmTileRequest& request);
HRESULT CopyTiles(const MappingTarget& target, const siblings::SkmTileRequest& request);

}  // namespace layout
