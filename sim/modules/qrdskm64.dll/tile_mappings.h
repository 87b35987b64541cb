#pragma once

#include "siblings/skm.h"

namespace layout {

// Where a request for tiles is carried out: `callback` is called for each step of it.
struct MappingTarget {
    void* device;
    siblings::SkmBatchContext* context;
    siblings::SkmMappingCallback* callback;
    const siblings::SkmQueueCallbacks* queueCallbacks = nullptr;
};

// Reserve and release the GPU addresses of a reserved resource, without mapping pages.
HRESULT ReserveRange(const MappingTarget& target, siblings::SkmResourceInfo* layout);
HRESULT ReleaseRange(const MappingTarget& target, siblings::SkmResourceInfo* layout);

HRESULT UpdateTiles(const MappingTarget& target, const siblings::SkmTileRequest& request);
HRESULT CopyTiles(const MappingTarget& target, const siblings::SkmTileRequest& request);

}  // namespace layout
