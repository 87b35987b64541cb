#pragma once

#include <memory>

#include "gpu/memory.h"

namespace BRIVO {

// Where a part of a program was last placed in GPU memory. It stays there as long as the block is in use.
// Only `ProgramMemory` accesses this, under its lock.
struct LastPlace {
    u64 gpuAddress = 0;
    std::weak_ptr<const InternalBuffer> block;
};

}  // namespace BRIVO
