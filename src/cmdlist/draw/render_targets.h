#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// `targets` points to the CPU handles of `count` descriptors. With `isOneRange`, it points only to the first
// handle, and the other descriptors follow the first one in memory. `depthStencil` points to one CPU handle,
// or is null.
void OmSetRenderTargets(CommandList& list, u32 count, const u64* targets, u32 isOneRange,
                        const u64* depthStencil);
// The number of handles that `targets` points to.
inline u32 RenderTargetHandleCount(u32 count, const u64*, u32 isOneRange, const u64*) {
    return isOneRange != 0 && count != 0 ? 1 : count;
}

// Resolves the fast clears of the bound targets that were made through views of another format. Called before
// all other state of a draw is written.
void ResolveFastClearsOfOtherFormats(CommandList& list);

// The pixel stage's binding table has the targets, the null target, and a place for the depth buffer.
inline constexpr u32 PixelBindingTableEntries = RenderTargetSlots::Max + 2;
// The offset of the null surface with the pipeline state's sample count, from the surface-state base.
u32 NullTargetOf(const GraphicsPipelineState& pipeline);

// Writes the binding table of the pixel stage, and binds the depth and stencil buffers. The state heap must
// have room for the table and its surface states.
void BindRenderTargets(CommandList& list, const GraphicsPipelineState& pipeline);
// Makes the GPU copy the clear colors of the bound targets into their surface states.
void FlushDrawRecords(CommandList& list);

// The size of the depth buffer, or else of the first render target. Empty if there is neither, or if that
// target is a buffer.
Extent ExtentOf(const RenderTargetSlots& targets);

}  // namespace BRIVO
