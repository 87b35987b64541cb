#include "cmdlist/transfer/target_clears.h"

#include "blt/clear_render_target.h"
#include "blt/depth_hiz.h"
#include "cmdlist/transfer/aux_resolves.h"
#include "cmdlist/transfer/recorder.h"
#include "descriptors/target_descriptors.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

std::span<const ddi::Rect> RectsOf(u32 count, const ddi::Rect* rects) {
    return {rects, rects != nullptr ? count : 0};
}

// A resource has one color for all that is fast-cleared in it. It is stored in the AuxStateRecord, and only a
// clear of all slices may change it. Without a record, it is the clear value of the resource's creation.
// Predicated clears are never fast, because the record is written whatever the predicate says.
bool AllowsFastClear(const CommandList& list, const RenderTargetViewDescriptor& view, const State& surface,
                     const ClearChannels& color) {
    const u32 mode = surface.Get(State::AuxMode);
    const bool modeAllows =
        mode == State::AuxiliaryMode::Compression ||
        (mode == State::AuxiliaryMode::LosslessCompression && !list.device.switches.noFastClearWithLossless);
    if (!modeAllows || view.fastClears != FastClears::ThroughView || list.state.isPredicated) return false;
    if (view.auxStateAddress != 0) return view.coversResource;
    return std::equal(color.begin(), color.end(), &surface.dwords[State::ClearValue]);
}

void FastClearRenderTarget(CommandList& list, const ClearRenderTargetKernelParams& params,
                           const Resource& texture) {
    KernelDispatchPackage package = BeginBuiltIn(list);
    if (params.auxStateAddress != 0) list.state.dirty.Set(Dirty::ClearColors);
    BuildFastClearRenderTargetKernelArgs(params, texture.Layout(), package);
    EmitClearFenceFlush(list);
}

// The hierarchical depth can stand for only one clear depth: the one that the resource was created with.
bool AllowsFastClear(const ClearDepthStencilKernelParams& params) {
    return params.rectangles.CoverWholeView() &&
           params.view.depth.Get(CmdDepthBuffer::HasHierarchicalDepth) &&
           params.depth == params.view.clearValue.channels[0];
}

}  // namespace

[[gnu::flatten]] void ClearRenderTargetView(CommandList& list, u64 descriptor, const f32* channels,
                                            u32 rectCount, const ddi::Rect* rects) {
    const auto& view = DescriptorAt<RenderTargetViewDescriptor>(descriptor);
    const auto surface = base::Load<State>(&view, offsetof(RenderTargetViewDescriptor, surface));
    const ClearRectangles rectangles = RectanglesIn(surface, RectsOf(rectCount, rects));
    if (surface.IsNull()) return;
    const ClearChannels color = ConvertClearColor(surface.Get(State::Format), Require(channels));
    const ClearRenderTargetKernelParams params{surface, view.auxStateAddress, color};
    if (rectangles.CoverWholeView() && AllowsFastClear(list, view, surface, color))
        return FastClearRenderTarget(list, params, *view.resource);

    if (view.fastClears == FastClears::ThroughOtherFormats) ResolveFastClears(list, *view.resource);
    KernelDispatchPackage package = BeginBuiltIn(list);
    BuildClearRenderTargetKernelArgs(params, rectangles, package);
    EmitClearFenceFlush(list, CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush);
}

void ClearDepthStencilView(CommandList& list, u64 descriptor, u32 flags, f32 depth, u8 stencil, u32 rectCount,
                           const ddi::Rect* rects) {
    const auto& view = DescriptorAt<DepthStencilViewDescriptor>(descriptor);
    const ClearDepthStencilKernelParams params{
        .view = view,
        .rectangles = RectanglesIn(view.depth, RectsOf(rectCount, rects)),
        .clearsDepth = (flags & ddi::ClearFlags::Depth) != 0,
        .clearsStencil =
            (flags & ddi::ClearFlags::Stencil) != 0 && view.stencil.Get(CmdStencilBuffer::IsEnabled),
        .depth = depth,
        .stencil = stencil};
    const bool clearsAnything = params.clearsDepth || params.clearsStencil;
    if (view.resource == nullptr || !clearsAnything || params.rectangles.IsEmpty()) return;

    if (AllowsFastClear(params)) {
        BuildHizDepthStencilClearKernelArgs(params, list.state.isPredicated, list.device,
                                            BeginBuiltIn(list, Dirty::RenderTargets).commands);
    } else {
        KernelDispatchPackage package = BeginBuiltIn(list);
        BuildClearDepthStencilKernelArgs(params, package);
    }
}

}  // namespace BRIVO
