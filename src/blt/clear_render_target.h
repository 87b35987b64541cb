#pragma once

#include "blt/clear_color_record.h"
#include "blt/clear_rectangles.h"

// The two ways to clear a render-target view. Both write one draw for each slice of the view.

namespace BRIVO {

struct ClearRenderTargetKernelParams {
    const SurfaceStateDescriptor& view;
    u64 auxStateAddress;  // the resource's AuxStateRecord, or 0
    const ClearChannels& color;
};

inline ClearRectangles RectanglesIn(const SurfaceStateDescriptor& view, std::span<const ddi::Rect> rects) {
    using State = SurfaceStateDescriptor;
    if (view.Get(State::Type) == State::SurfaceType::Buffer)
        return {rects, static_cast<u32>(std::min<u64>(DecodeBufferSurfaceSize(view), LargestTarget)), 1};
    const u32 mip = view.Get(State::TargetMip);
    return {rects, MipSizeOf(view.Get(State::Width), mip), MipSizeOf(view.Get(State::Height), mip)};
}

// Writes every pixel of the rectangles, and no command if none of them lies in the view.
void BuildClearRenderTargetKernelArgs(const ClearRenderTargetKernelParams& params,
                                      const ClearRectangles& rectangles, KernelDispatchPackage& package);

// Marks the whole mip as cleared in the texture's compression surface, and writes no pixel.
void BuildFastClearRenderTargetKernelArgs(const ClearRenderTargetKernelParams& params,
                                          const SkmResourceInfo& layout, KernelDispatchPackage& package);

}  // namespace BRIVO
