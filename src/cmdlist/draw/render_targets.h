#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// `targets` and `depthStencil` point to CPU handles. With `isOneRange`, the first handle is that of `count`
// descriptors in a row. `depthStencil` may be null.
void OmSetRenderTargets(CommandList& list, u32 count, const u64* targets, u32 isOneRange,
                        const u64* depthStencil);
// How many handles there are behind `targets`.
inline u32 RenderTargetHandleCount(u32 count, const u64*, u32 isOneRange, const u64*) {
    return isOneRange != 0 && count != 0 ? 1 : count;
}

// Comes before all other state of a draw whose targets are new, or may have been cleared since.
void ResolveFastClearsOfOthers(CommandList& list);

// The binding table of the pixel stage: the targets, the null target, and a place for the depth buffer.
inline constexpr u32 PixelBindingTableEntries = RenderTargetSlots::Most + 2;
// The null surface with as many samples as the pipeline state.
u32 NullTargetOf(const GraphicsPipelineState& pipeline);

// The state heap must have room for the table and its surface states.
void BindRenderTargets(CommandList& list, const GraphicsPipelineState& pipeline);
// Has the GPU copy the clear colors of the bound targets into their surface states.
void FlushDrawRecords(CommandList& list);

// The size of the depth buffer, or else of the first render target. Empty without either.
Extent ExtentOf(const RenderTargetSlots& targets);

}  // namespace BRIVO
