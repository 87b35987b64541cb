#include "cmdlist/draw/render_targets.h"

#include <algorithm>

#include "blt/clear_color_record.h"
#include "cmdlist/transfer/aux_resolves.h"
#include "descriptors/target_descriptors.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

void SaveDepthStencil(RenderTargetSlots& saved, const DepthStencilViewDescriptor& view) {
    saved.depth = view.depth;
    saved.stencil = view.stencil;
    saved.hierarchicalDepth = view.hierarchicalDepth;
    saved.depthSurface = view.surface;
    saved.depthClearValue = view.clearValue.channels[0];
}

void EmitDepthStencilBuffers(CommandBuffer& buffer, const RenderTargetSlots& targets) {
    if (targets.hasDepthStencil) new (buffer) CmdClearParameters{.depth = targets.depthClearValue};
    new (buffer) CmdDepthBuffer(targets.depth);
    new (buffer) CmdStencilBuffer(targets.stencil);
    new (buffer) CmdHierDepthBuffer(targets.hierarchicalDepth);
}

Extent ExtentOfMip(u32 lastX, u32 lastY, u32 mip) {
    return {std::max((lastX + 1) >> mip, 1u), std::max((lastY + 1) >> mip, 1u)};
}

}  // namespace

void OmSetRenderTargets(CommandList& list, u32 count, const u64* targets, u32 isOneRange,
                        const u64* depthStencil) {
    static constexpr DepthStencilViewDescriptor NoDepthStencil;
    RenderTargetSlots& saved = list.state.draws.targets;
    list.state.dirty.Set(Dirty::RenderTargets);
    saved.count = 0;
    saved.hasFastClearsOfOtherFormats = false;
    for (u32 i = 0; i < std::min(count, RenderTargetSlots::Max); ++i) {
        const u64 handle = isOneRange != 0 ? *Require(targets) + i * sizeof(RenderTargetViewDescriptor)
                                           : Require(targets)[i];
        const auto& view = DescriptorAt<RenderTargetViewDescriptor>(handle);
        const bool hasOtherFormat = view.fastClears == FastClears::ThroughOtherFormats;
        saved.slots[saved.count++] = {view.surface, view.auxStateAddress, 0,
                                      hasOtherFormat ? view.resource : nullptr};
        saved.hasFastClearsOfOtherFormats |= hasOtherFormat;
    }
    SaveDepthStencil(saved, depthStencil != nullptr ? DescriptorAt<DepthStencilViewDescriptor>(*depthStencil)
                                                    : NoDepthStencil);
    saved.hasDepthStencil = depthStencil != nullptr;
}

void ResolveFastClearsOfOtherFormats(CommandList& list) {
    const RenderTargetSlots& targets = list.state.draws.targets;
    for (const RenderTargetSlots::Slot& slot : std::span(targets.slots, targets.count)) {
        if (slot.fastClearedInOtherFormat != nullptr) ResolveFastClears(list, *slot.fastClearedInOtherFormat);
    }
}

u32 NullTargetOf(const GraphicsPipelineState& pipeline) {
    return StateHeap::NullSurfaceOffset(1u << pipeline.blocks.multisample.Get(CmdMultisample::Samples));
}

void BindRenderTargets(CommandList& list, const GraphicsPipelineState& pipeline) {
    RenderTargetSlots& targets = list.state.draws.targets;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    StateHeap& heap = list.memory.surfaceStates;

    std::array<u32, PixelBindingTableEntries> entries{};
    for (u32 i = 0; i < targets.count; ++i) {
        RenderTargetSlots::Slot& slot = targets.slots[i];
        const CommandSpace state = heap.Reserve();
        ::new (state.cpu) State(slot.surface);
        entries[i] = state.offset;
        slot.surfaceAddress = state.gpuAddress;
        MarkCompressedTarget(buffer, slot.auxStateAddress, State(slot.surface));
    }
    entries[RenderTargetSlots::Max] = targets.nullTarget = NullTargetOf(pipeline);
    if (list.state.draws.samplesDepth && targets.hasDepthStencil) {
        const CommandSpace state = heap.Reserve();
        ::new (state.cpu) State(targets.depthSurface);
        entries.back() = state.offset;
    }
    const CommandSpace table = heap.ReserveBindingTable(PixelBindingTableEntries);
    std::memcpy(table.cpu, entries.data(), sizeof entries);
    targets.bindingTable = CmdBindingTable::Table.Encode(table.offset);

    new (buffer) CmdBindingTable{CmdBindingTable::Header(Stage::Pixel), targets.bindingTable};
    EmitDepthStencilBuffers(buffer, targets);
    list.state.dirty.Set(Dirty::Scissors | Dirty::PushConstants | Dirty::ClearColors |
                         Dirty::StencilCacheMode);
}

void FlushDrawRecords(CommandList& list) {
    const RenderTargetSlots& targets = list.state.draws.targets;
    for (const RenderTargetSlots::Slot& slot : std::span(targets.slots, targets.count)) {
        EmitCopyClearColor(list.streams[BufferKind::Graphics], slot.auxStateAddress, slot.surfaceAddress);
    }
}

Extent ExtentOf(const RenderTargetSlots& targets) {
    using Depth = CmdDepthBuffer;
    const Depth& depth = targets.depth;
    if (depth.Get(Depth::Type) != Depth::SurfaceType::Null && depth.Get(Depth::Address) != 0)
        return ExtentOfMip(depth.Get(Depth::Width), depth.Get(Depth::Height), depth.Get(Depth::Mip));
    for (const RenderTargetSlots::Slot& slot : std::span(targets.slots, targets.count)) {
        const State state(slot.surface);
        if (state.IsNull()) continue;
        if (state.Get(State::Type) == State::SurfaceType::Buffer) break;  // its fields mean something else
        return ExtentOfMip(state.Get(State::Width), state.Get(State::Height), state.Get(State::TargetMip));
    }
    return {};
}

}  // namespace BRIVO
