#pragma once

#include "gpu/runtime_memory.h"

namespace BRIVO {

struct Adapter;

// Registers a device with the memory-layout module. The module returns the GPU's address space, which is
// stored in the adapter's block.
class LayoutBinding {
  public:
    LayoutBinding(Adapter& adapter, const RuntimeMemory& memory, ddi::DdiVersion version);
};

}  // namespace BRIVO
