#include "blt/resolve.h"

#include "blt/clear_color_record.h"
#include "blt/layout_surface.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 ResolveFlushMarker = 10;
constexpr u32 BothSides = 2;

State DescribeSide(const ResolveKernelParams::Side& side, bool isStencil) {
    const Resource& texture = side.texture;
    State surface = isStencil ? DescribeSurface(texture, texture.Stencil(), side.format)
                              : DescribeSurface(texture, side.format);
    if (texture.HasAuxiliary(AuxMask::Compressed) && !HasDepthOrStencil(texture))
        texture.AttachAuxiliary(surface, CompressionModeOf(texture));
    SetClearColor(surface, std::bit_cast<ClearChannels>(texture.ClearValue().channels));
    return surface;
}

void ResolveSlices(const ResolveKernelParams& params, const ResolveRegion& region,
                   KernelDispatchPackage& package) {
    const auto vertices = package.AddRectangle<KernelRectangle>(region.destination, region.source, 0.0f,
                                                                params.regionGiven ? 0.0f : 1.0f);
    for (u32 i = 0; i < region.sliceCount; ++i) {
        State target = DescribeSide(params.destination, params.resolvesStencil);
        State source = DescribeSide(params.source, params.resolvesStencil);
        SelectTarget(target, region.destinationMip, region.destinationFirstSlice + i);
        SelectSource(source, 0, region.sourceFirstSlice + i);
        package.EmitBindingTable(package.Bind(target, source));
        package.EmitVertexFlushes(ResolveFlushMarker);
        package.EmitVertexBuffer(vertices);
        package.EmitRectangles(1);
    }
}

}  // namespace

void BuildResolveKernelArgs(const ResolveKernelParams& params, KernelDispatchPackage& package) {
    const Area& area = params.regions.front().destination;
    const bool diverges = params.regionGiven || params.source.texture.HasAuxiliary(AuxMask::Compressed);
    package.Begin(ResolvePipelineStateTemplate, area.Width(), area.Height(), BothSides);
    package.EmitDrawState(
        diverges ? PixelShaderTemplate::Of(PixelShaderTemplate::TwoSurfaces) : CopyPixelShader, params.kernel,
        0);
    for (const ResolveRegion& region : params.regions) ResolveSlices(params, region, package);
    package.End();
}

}  // namespace BRIVO
