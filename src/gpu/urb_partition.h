#pragma once

#include <array>

#include "gpu/commands/graphics.h"
#include "gpu/hardware_switches.h"

// The stages in front of the rasterizer hand their results on through the unified return buffer (URB), memory
// on the chip. Each pipeline divides it among those that it has.

namespace BRIVO {

// In units of 64 bytes, by `Stage`; 0 for a stage that is absent. The vertex stage never is.
using UrbEntrySizes = std::array<u32, 4>;

std::array<CmdStageData, 4> ProgramUrbAllocation(UrbTable table, const UrbEntrySizes& sizes);

}  // namespace BRIVO
