#pragma once

#include <array>

#include "gpu/commands/graphics.h"
#include "gpu/hardware_switches.h"

// The stages before the rasterizer pass their results on through the unified return buffer (URB), which is
// on-chip memory. Each pipeline divides it among its stages.

namespace BRIVO {

// The size of one entry of each `Stage`, in units of 64 bytes; 0 for an absent stage. The vertex stage is
// always present.
using UrbEntrySizes = std::array<u32, 4>;

std::array<CmdStageData, 4> ProgramUrbAllocation(UrbTable table, const UrbEntrySizes& sizes);

}  // namespace BRIVO
