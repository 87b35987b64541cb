#pragma once

#include "sim/gpu/rectangle_draw.h"

// What draws and the driver's own operations do to the bound depth and stencil buffers. The hierarchical
// depth holds the marks of fast clears, which a resolve of the depths leaves in place.

namespace sim {

// A CmdHierDepthOperation.
void RunHierDepthOperation(GpuMemory& memory, const GpuState& state, const Command& operation);

// Rectangles without a pixel shader. Their tests must always pass.
void DrawIntoDepthBuffers(const RectangleDraw& draw);

// An application's draw: reads all of what it only tests through `memory`, and all of what it writes through
// `written`.
void DrawThroughDepthBuffers(GpuMemory& memory, GpuMemory& written, const GpuState& state);

}  // namespace sim
