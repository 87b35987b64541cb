#pragma once

#include "sim/gpu/rectangle_draw.h"

namespace sim {

bool IsResolveKernel(u32 kernel);

// Makes one pixel of the samples of each, as the kernel's number says. Throws GpuFault for a source that the
// kernel is not made for.
void RunResolveKernel(u32 kernel, const RectangleDraw& draw, const DrawnRectangle& rectangle);

}  // namespace sim
