#pragma once

#include "sim/gpu/gpu.h"

namespace sim {

// Throws GpuFault where a kernel does not find what it needs on the chip: local memory for its groups, and
// room for its constants. `division` is the register that divides the on-chip memory between the two.
void CheckOnChipMemory(const Dispatch& dispatch, u32 division);

}  // namespace sim
