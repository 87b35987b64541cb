#pragma once

#include "base/handle.h"

namespace ddi {

struct CreateCommandQueueArguments {
    u32 flags;
    u32 nodeMask;
    u32 creationFlags;
    const BRIVO::HandleRecord* schedulingGroup;  // from interface 50 on
};

struct OlderCreateCommandQueueArguments {  // up to interface 10
    BRIVO::HandleRecord* queue;
    u64 runtimeQueue;
    u32 flags;
    u32 nodeMask;
};

}  // namespace ddi
