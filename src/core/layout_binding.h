#pragma once

#include "gpu/runtime_memory.h"

namespace BRIVO {

struct Adapter;

// Makes a device known to the memory-layout module, which answers with the GPU's address space. The adapter's
// block holds it from then on.
class LayoutBinding {
  public:
    LayoutBinding(Adapter& adapter, const RuntimeMemory& memory, ddi::DdiVersion version);
};

}  // namespace BRIVO
