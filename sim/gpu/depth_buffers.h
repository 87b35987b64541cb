#pragma once

#include "sim/gpu/rectangle_draw.h"

// What draws and the driver's own operations do to the bound depth and stencil buffers. The hierarchical
// depth holds the marks of fast clears (fast_clears.h). A resolve of the depths does not remove the marks.

namespace sim {

// Carries out a CmdHierDepthOperation.
void RunHierDepthOperation(GpuMemory& memory, const GpuState& state, const Command& operation);

// Draws rectangles without a pixel shader. Their depth and stencil tests must always pass.
void DrawIntoDepthBuffers(const RectangleDraw& draw);

// Reads the first slice of the depth and stencil buffers that an application's draw uses: through `written`
// if the draw writes the buffer, else through `memory`.
void DrawThroughDepthBuffers(GpuMemory& memory, GpuMemory& written, const GpuState& state);

}  // namespace sim
