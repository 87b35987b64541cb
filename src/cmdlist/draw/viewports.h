#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void RsSetViewports(CommandList& list, u32 count, const ddi::Viewport* viewports);
void RsSetScissorRects(CommandList& list, u32 count, const ddi::Rect* rectangles);

// Some GPUs need viewports that stay inside the depth buffer while only its stencil is tested. Raises
// Dirty::Viewports if the GPU's viewports must change for that.
void CompareViewportLimit(CommandList& list, const GraphicsPipelineState& pipeline);
inline void RefreshViewportState(CommandList& list, const GraphicsPipelineState& pipeline) {
    if (list.device.switches.tracksViewportExtent) CompareViewportLimit(list, pipeline);
}
void EncodeViewportState(CommandList& list);

// Whether scissor rectangles are clamped to the render target while this pipeline state is bound.
bool ClampsScissors(const GraphicsPipelineState& pipeline);
void EncodeScissorState(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
