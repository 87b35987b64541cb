#pragma once

#include "base/types.h"

namespace sim {

struct Dispatch;

// What a GPU has on the chip for constants and local memory.
struct OnChipMemory {
    u32 slices = 1;               // each has as much
    u32 unitBytes = 8192;         // of the register that divides the memory between the two
    u32 mostConstants = 0x60000;  // in a slice

    u64 ConstantBytes(u32 division) const;
};

// Throws GpuFault where a kernel does not find what it needs on the chip: local memory for its groups, and
// room for its constants.
void CheckOnChipMemory(const Dispatch& dispatch, const OnChipMemory& memory, u32 division);

}  // namespace sim
