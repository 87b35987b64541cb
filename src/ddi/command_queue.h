#pragma once

#include "base/handle.h"

namespace ddi {

struct CreateCommandQueueArguments {
    u32 flags;
    u32 nodeMask;
    u32 creationFlags;
};

struct OlderCreateCommandQueueArguments {  // up to interface 10
    BRIVO::HandleRecord* queue;
    u64 runtimeQueue;
    u32 flags;
};

}  // namespace ddi
