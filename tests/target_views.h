#pragma once

#include <array>
#include <vector>

#include "ddi/barriers.h"
#include "ddi/rect.h"
#include "sim/command_list.h"
#include "sim/resource.h"

// Records clears, render targets and barriers in one line of a test. The views exist only during the call,
// not when the list runs.

namespace sim {

struct TargetView {
    const Resource& texture;
    u32 mip = 0;
    u32 firstSlice = 0;
    u32 sliceCount = 0;                         // 0: all that follow
    ddi::Format format = ddi::Format::Unknown;  // Unknown: the texture's
};

void ClearTarget(const Device& device, const CommandList& list, const TargetView& view,
                 const std::array<f32, 4>& color, const std::vector<ddi::Rect>& rects = {});
void ClearDepth(const Device& device, const CommandList& list, const TargetView& view, u32 flags, f32 depth,
                u8 stencil, const std::vector<ddi::Rect>& rects = {});

// Binds a draw's only render target, or only a depth buffer. `flags` are those of the view.
void BindTarget(const Device& device, const CommandList& list, const TargetView& view);
void BindDepth(const Device& device, const CommandList& list, const TargetView& view, u32 flags = 0);

void Transition(const CommandList& list, const Resource& resource, u32 before, u32 after,
                u32 subresource = ddi::AllSubresources);
// Records the barrier between two dispatches, or clears of unordered-access views, that use the same memory.
void AwaitUnorderedAccess(const CommandList& list);

}  // namespace sim
