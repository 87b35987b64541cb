#pragma once

#include "blt/clear_rectangles.h"
#include "blt/subresources.h"
#include "descriptors/target_descriptors.h"

namespace BRIVO {

struct ClearDepthStencilKernelParams {
    const DepthStencilViewDescriptor& view;
    ClearRectangles rectangles;  // at least one lies in the view
    bool clearsDepth;
    bool clearsStencil;  // only if the view has a stencil
    f32 depth;
    u8 stencil;
};

ClearRectangles RectanglesIn(const CmdDepthBuffer& view, std::span<const ddi::Rect> rects);

inline SubresourceRange::Slices SlicesOf(const CmdDepthBuffer& view) {
    const u32 first = view.Get(CmdDepthBuffer::FirstSlice);
    return {first, first + view.Get(CmdDepthBuffer::ViewExtent) + 1};
}

// Clears by drawing the rectangles into each slice at the new depth, with tests that always pass and write.
void BuildClearDepthStencilKernelArgs(const ClearDepthStencilKernelParams& params,
                                      KernelDispatchPackage& package);

}  // namespace BRIVO
