#include "blt/resolve_aux.h"

#include "blt/layout_surface.h"
#include "gpu/commands/streamer.h"
#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 AuxResolveFlushMarker = 6;

// Compressed textures have a texel in each element.
State DescribeCompressed(const Resource& texture) {
    State surface = DescribeSurface(texture, GetTargetFormat(texture, texture.Shape().format));
    texture.AttachAuxiliary(surface, CompressionModeOf(texture));
    return surface;
}

}  // namespace

void BuildResolveAuxSurfaceKernelArgs(const ResolveAuxSurfaceParams& params, KernelDispatchPackage& package) {
    const Resource& texture = params.texture;
    const SkmResourceInfo& layout = texture.Layout();
    const u64 record = texture.AuxStateAddress();
    const ClearChannels color =
        ConvertClearColor(GetHardwareSurfaceFormat(texture.Shape().format), texture.ClearValue().channels);
    State whole = DescribeCompressed(texture);
    SetClearColor(whole, color);

    package.Begin(ResolveAuxPipelineStateTemplate, static_cast<u32>(layout.width), layout.height, 1);
    new (package.commands) CmdPixelShader(ResolveAuxPixelShader(params.fullResolve));
    package.EmitStatePointers();
    package.EmitMultisample(whole.Get(State::SampleCount));
    if (params.storeClearColor) EmitStoreFastClear(package.commands, record, whole, color);

    const SubresourceRange& range = params.range;
    for (u32 mip = range.firstMip; mip < range.firstMip + range.mipCount; ++mip) {
        const auto vertices = package.AddRectangle<PlainRectangle>(ComputeFastClearRectangle(layout, mip));
        for (auto [slice, end] = range.SlicesOf(layout, mip); slice < end; ++slice) {
            State surface = whole;
            SelectTarget(surface, mip, slice);
            const auto binding = package.Bind(surface);
            package.EmitVertexFlushes(AuxResolveFlushMarker);
            package.EmitVertexBuffer(vertices);
            EmitCopyClearFormat(package.commands, record, binding.targetState);
            EmitCopyClearColor(package.commands, record, binding.targetState);
            package.EmitBindingTable(binding);
            package.EmitRectangles(1, params.isPredicated);
            new (package.commands) CmdPipeFlush{.flags = TargetFlush};
        }
    }
    package.End();
}

}  // namespace BRIVO
