#pragma once

#include "sim/gpu/rectangle_draw.h"

namespace sim {

bool IsResolveKernel(u32 kernel);

// Combines the samples of each pixel, as the kernel with this number does. Throws GpuFault if the kernel is
// not made for the surfaces.
void RunResolveKernel(u32 kernel, const RectangleDraw& draw, const DrawnRectangle& rectangle);

}  // namespace sim
