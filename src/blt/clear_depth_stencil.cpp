#include "blt/clear_depth_stencil.h"

#include "gpu/sample_count.h"

namespace BRIVO {

namespace {

using Depth = CmdDepthBuffer;

constexpr u32 DepthClearFlushMarker = 0x10;

CmdDepthStencil TestsThatWrite(const ClearDepthStencilKernelParams& params) {
    constexpr u32 Replace = 2, AllBits = 0xFF;
    CmdDepthStencil tests;  // by default, all comparison functions are Always
    tests.Put(CmdDepthStencil::WritesDepth, params.clearsDepth);
    if (!params.clearsStencil) return tests;
    tests.Put(CmdDepthStencil::WritesStencil, true);
    tests.Put(CmdDepthStencil::TestsStencil, true);
    tests.Put(CmdDepthStencil::Front.pass, Replace);
    tests.Put(CmdDepthStencil::FrontWriteMask, AllBits);
    tests.Put(CmdDepthStencil::FrontReference, params.stencil);
    return tests;
}

CmdSampleMask AllSamples(u32 sampleCount) {
    constexpr u32 Masks[] = {0x1, 0xF, 0xF, 0xFF, 0xFFFF};
    CmdSampleMask mask;
    mask.Put(CmdSampleMask::Mask, Masks[SampleCountCode(sampleCount)]);
    return mask;
}

void EmitDrawState(const ClearDepthStencilKernelParams& params, KernelDispatchPackage& package) {
    const DepthStencilViewDescriptor& view = params.view;
    CommandBuffer& commands = package.commands;
    package.EmitStatePointers();
    new (commands) CmdDepthStencil(TestsThatWrite(params));
    new (commands) CmdSampleMask(AllSamples(view.sampleCount));
    // Sets the view's clear value, not the new depth: around the rectangles, pixels of an earlier fast clear
    // must keep their depth.
    if (params.clearsDepth) {
        new (commands) CmdClearParameters{.depth = view.clearValue.channels[0],
                                          .isValid = view.depth.Get(Depth::HasHierarchicalDepth)};
    }
    new (commands) CmdStencilBuffer(view.stencil);
    new (commands) CmdHierDepthBuffer(view.hierarchicalDepth);
    package.EmitMultisample(SampleCountCode(view.sampleCount));
}

}  // namespace

ClearRectangles RectanglesIn(const Depth& view, std::span<const ddi::Rect> rects) {
    const u32 mip = view.Get(Depth::Mip);
    return {rects, MipSizeOf(view.Get(Depth::Width), mip), MipSizeOf(view.Get(Depth::Height), mip)};
}

void BuildClearDepthStencilKernelArgs(const ClearDepthStencilKernelParams& params,
                                      KernelDispatchPackage& package) {
    Depth depth = params.view.depth;
    depth.Set(Depth::WritesDepth, true);
    depth.Set(Depth::WritesStencil, params.view.stencil.Get(CmdStencilBuffer::IsEnabled));
    const auto vertices = params.rectangles.WriteClearRectVertices<PlainRectangle>(package, params.depth);
    package.Begin(ClearDsPipelineStateTemplate, depth.Get(Depth::Width) + 1, depth.Get(Depth::Height) + 1, 0);
    EmitDrawState(params, package);
    for (auto [slice, end] = SlicesOf(params.view.depth); slice < end; ++slice) {
        depth.Set(Depth::FirstSlice, slice);
        depth.Set(Depth::Depth, end - slice - 1);
        package.EmitVertexFlushes(DepthClearFlushMarker);
        package.EmitVertexBuffer(vertices);
        new (package.commands) Depth(depth);
        package.EmitRectangles(vertices.rectangles);
    }
    package.End();
}

}  // namespace BRIVO
