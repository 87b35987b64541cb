#pragma once

#include "ddi/clears.h"

// Clears of render targets and depth buffers. A view is given by the CPU address of its descriptor. Without
// rectangles, all of it is cleared.

namespace BRIVO {

class CommandList;

void ClearRenderTargetView(CommandList& list, u64 view, const f32* color, u32 rectCount,
                           const ddi::Rect* rects);
void ClearDepthStencilView(CommandList& list, u64 view, u32 flags, f32 depth, u8 stencil, u32 rectCount,
                           const ddi::Rect* rects);

}  // namespace BRIVO
