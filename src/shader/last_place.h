#pragma once

#include <memory>

#include "gpu/memory.h"

namespace BRIVO {

// Where some bytes of a program were last put into GPU memory. They stay there for as long as anybody uses
// the block. Only `ProgramMemory` looks into it, under its lock.
struct LastPlace {
    u64 gpuAddress = 0;
    std::weak_ptr<const InternalBuffer> block;
};

}  // namespace BRIVO
