#include "blt/clear_render_target.h"

#include "gpu/commands/streamer.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

void BeginOnView(KernelDispatchPackage& package, const PipelineTemplate& pipeline, const State& view) {
    package.Begin(pipeline, view.Get(State::Width) + 1, view.Get(State::Height) + 1, 1);
}

template <class Draw>  // void(const State& ofSlice)
void ForEachSlice(const State& view, Draw&& draw) {
    draw(view);  // the view's own state begins at its first slice
    const bool isVolume = view.Get(State::Type) == State::SurfaceType::Texture3D;
    const u32 first = view.Get(State::FirstSlice), last = first + view.Get(State::ViewExtent);
    for (u32 slice = first + 1; slice <= last; ++slice) {
        State ofSlice = view;
        ofSlice.Set(State::FirstSlice, slice);
        if (isVolume) ofSlice.Set(State::ViewExtent, last - slice);
        draw(ofSlice);
    }
}

}  // namespace

[[gnu::flatten]] void BuildClearRenderTargetKernelArgs(const ClearRenderTargetKernelParams& params,
                                                       const ClearRectangles& rectangles,
                                                       KernelDispatchPackage& package) {
    const State& view = params.view;
    const auto vertices = rectangles.WriteClearRectVertices<KernelRectangle>(package, params.color);
    if (vertices.rectangles == 0) return;
    const u32 kernel =
        view.Get(State::TileMode) != 0 ? BuiltinKernel::ClearTiled : BuiltinKernel::ClearLinear;
    MarkCompressedTarget(package.commands, params.auxStateAddress, view);
    BeginOnView(package, ClearRtPipelineStateTemplate, view);
    package.EmitDrawState(ClearPixelShader, kernel, view.Get(State::SampleCount));
    ForEachSlice(view, [&](const State& slice) {
        const auto binding = package.Bind(slice);
        EmitCopyClearColor(package.commands, params.auxStateAddress, binding.targetState);
        package.EmitVertexBuffer(vertices);
        package.EmitBindingTable(binding);
        package.EmitRectangles(vertices.rectangles);
    });
    package.End();
}

[[gnu::flatten]] void BuildFastClearRenderTargetKernelArgs(const ClearRenderTargetKernelParams& params,
                                                           const SkmResourceInfo& layout,
                                                           KernelDispatchPackage& package) {
    State view = params.view;
    SetClearColor(view, params.color);
    BeginOnView(package, FastClearPipelineStateTemplate, view);
    package.EmitStatePointers();
    package.EmitMultisample(view.Get(State::SampleCount));
    package.EmitVertexBuffer(
        package.AddRectangle<PlainRectangle>(ComputeFastClearRectangle(layout, view.Get(State::TargetMip))));
    EmitStoreFastClear(package.commands, params.auxStateAddress, view, params.color, layout.highestMip == 0);
    ForEachSlice(view, [&](const State& slice) {
        package.EmitBindingTable(package.Bind(slice));
        package.EmitRectangles(1);
    });
    new (package.commands) CmdPipeFlush{.flags = TargetFlush};
    package.End();
}

}  // namespace BRIVO
