#pragma once

#include "base/types.h"

namespace sim {

struct Dispatch;

// The on-chip memory of a GPU, which constants and local memory share. `division` is the value of the
// register that divides it between the two.
struct OnChipMemory {
    u32 slices = 1;              // all of the same size
    u32 unitBytes = 8192;        // how much of a slice one unit in the register assigns to constants
    u32 maxConstants = 0x60000;  // the most that a slice can hold, in bytes

    u64 ConstantBytes(u32 division) const;
};

// Throws GpuFault if the on-chip memory does not have what a kernel needs: local memory for its groups, and
// room for its constants.
void CheckOnChipMemory(const Dispatch& dispatch, const OnChipMemory& memory, u32 division);

}  // namespace sim
