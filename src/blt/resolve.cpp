#include "blt/resolve.h"

#include "blt/clear_color_record.h"
#include "blt/layout_surface.h"
#include "blt/subresources.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 ResolveFlushMarker = 10;
constexpr u32 BothSides = 2;

State DescribeSide(const ResolveKernelParams::Side& side, bool isStencil, void (*select)(State&, u32, u32)) {
    const Resource& texture = side.texture;
    State surface = isStencil ? DescribeSurface(texture, texture.Stencil(), side.format)
                              : DescribeSurface(texture, side.format);
    const SubresourceRange place = SubresourceRange::One(texture.Layout(), side.subresource);
    select(surface, place.firstMip, place.firstSlice);
    if (texture.HasAuxiliary(AuxMask::Compressed))
        texture.AttachAuxiliary(surface, CompressionModeOf(texture));
    SetClearColor(surface, std::bit_cast<ClearChannels>(texture.ClearValue().channels));
    return surface;
}

}  // namespace

void BuildResolveKernelArgs(const ResolveKernelParams& params, KernelDispatchPackage& package) {
    const Area& area = params.destination.area;
    const bool diverges = params.regionGiven || params.source.texture.HasAuxiliary(AuxMask::Compressed);
    package.Begin(ResolvePipelineStateTemplate, area.Width(), area.Height(), BothSides);
    package.EmitDrawState(
        diverges ? PixelShaderTemplate::Of(PixelShaderTemplate::TwoSurfaces) : CopyPixelShader, params.kernel,
        0);

    package.EmitBindingTable(
        package.Bind(DescribeSide(params.destination, params.resolvesStencil, SelectTarget),
                     DescribeSide(params.source, params.resolvesStencil, SelectSource)));
    package.EmitVertexFlushes(ResolveFlushMarker);
    package.EmitVertexBuffer(package.AddRectangle<KernelRectangle>(area, params.source.area, 0.0f,
                                                                   params.regionGiven ? 0.0f : 1.0f));
    package.EmitRectangles(1);
    package.End();
}

}  // namespace BRIVO
