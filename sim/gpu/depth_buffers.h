#pragma once

#include "sim/gpu/rectangle_draw.h"

// What the driver itself does to the bound depth and stencil buffers. The hierarchical depth holds the marks
// of fast clears, which a resolve of the depths leaves in place.

namespace sim {

// A CmdHierDepthOperation.
void RunHierDepthOperation(GpuMemory& memory, const GpuState& state, const Command& operation);

// Rectangles without a pixel shader. Their tests must always pass.
void DrawIntoDepthBuffers(const RectangleDraw& draw);

// In front of an application's draw, which leaves no depths but may test them.
void ExpectFreshDepthHierarchy(GpuMemory& memory, const GpuState& state);

}  // namespace sim
