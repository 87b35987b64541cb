#pragma once

#include "base/types.h"

namespace sim {

struct Dispatch;

// The on-chip memory of a GPU, which constants and local memory share.
struct OnChipMemory {
    u32 slices = 1;              // all of the same size
    u32 unitBytes = 8192;        // of the register that divides the memory between the two
    u32 maxConstants = 0x60000;  // in a slice

    u64 ConstantBytes(u32 division) const;
};

// Throws GpuFault if the on-chip memory does not have what a kernel needs: local memory for its groups, and
// room for its constants.
void CheckOnChipMemory(const Dispatch& dispatch, const OnChipMemory& memory, u32 division);

}  // namespace sim
