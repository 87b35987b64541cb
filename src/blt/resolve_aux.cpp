#include "blt/resolve_aux.h"

#include "blt/layout_surface.h"
#include "gpu/commands/streamer.h"
#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

constexpr u32 AuxResolveFlushMarker = 6;

// Returns the format to resolve in. The one in the AuxStateRecord cannot be used: a copy to one mip stores
// its own format there, in which the clear color of another mip would be wrong, and the record of a placed
// texture is not initialized. All formats that are written through the compression have channels of the same
// sizes, so the returned one suits them all.
ddi::Format FormatOfCompression(const Resource& texture) {
    const ddi::Format cleared = texture.FastClearFormat();
    return cleared != ddi::Format::Unknown ? cleared : texture.Shape().format;
}

State DescribeCompressed(const Resource& texture, ddi::Format format) {
    State surface = DescribeSurface(texture, GetTargetFormat(texture, format));
    texture.AttachAuxiliary(surface, CompressionModeOf(texture));
    return surface;
}

// The GPU cannot draw in a block format, so each block becomes a pixel of a plain image.
State AsDrawn(State surface, const SurfaceFormat& format) {
    if (!format.Is(SurfaceFormat::Compressed)) return surface;
    surface.Set(State::Type, State::SurfaceType::Texture2D);
    SetSurfaceStateFormatCode(surface.dwords[0], RawFormat::OfSize(format.BytesPerElement()));
    surface.Set(State::Width, surface.Get(State::Width) / format.BlockWidth());
    surface.Set(State::Height, surface.Get(State::Height) / format.BlockHeight());
    for (const auto field : {State::IsArray, State::Depth, State::ViewExtent, State::TargetMip})
        surface.Set(field, 0);
    return surface;
}

}  // namespace

void BuildResolveAuxSurfaceKernelArgs(const ResolveAuxSurfaceParams& params, KernelDispatchPackage& package) {
    const Resource& texture = params.texture;
    const SkmResourceInfo& layout = texture.Layout();
    const u64 record = texture.AuxStateAddress();
    const ddi::Format viewFormat = FormatOfCompression(texture);
    const ClearChannels color =
        ConvertClearColor(GetHardwareSurfaceFormat(viewFormat), texture.ClearValue().channels);
    const SurfaceFormat& format = SurfaceFormatOf(viewFormat);
    State whole = DescribeCompressed(texture, viewFormat);
    SetClearColor(whole, color);

    package.Begin(AuxResolvePipelineStateTemplate, static_cast<u32>(layout.width), layout.height, 1);
    new (package.commands) CmdPixelShader(ResolveAuxPixelShader(params.fullResolve));
    package.EmitStatePointers();
    package.EmitMultisample(whole.Get(State::SampleCount));
    // Only discards reset the record. They decompress nothing, and the next write may bypass the compression,
    // so `isCompressed` is reset only if the texture is never compressed losslessly.
    const bool mayBeCompressed = texture.HasAuxiliary(AuxMask::Lossless);
    if (params.resetsRecord)
        EmitStoreFastClear(package.commands, record, AsDrawn(whole, format), color, !mayBeCompressed);

    const SubresourceRange& range = params.range;
    for (u32 mip = range.firstMip; mip < range.firstMip + range.mipCount; ++mip) {
        const auto vertices = package.AddRectangle<PlainRectangle>(ComputeFastClearRectangle(layout, mip));
        for (auto [slice, end] = range.SlicesOf(layout, mip); slice < end; ++slice) {
            State surface = whole;
            SelectTarget(surface, mip, slice);
            const auto binding = package.Bind(AsDrawn(surface, format));
            package.EmitVertexFlushes(AuxResolveFlushMarker);
            package.EmitVertexBuffer(vertices);
            EmitCopyClearColor(package.commands, record, binding.targetState);
            package.EmitBindingTable(binding);
            package.EmitRectangles(1, params.isPredicated);
            new (package.commands) CmdPipeFlush{.flags = TargetFlush};
        }
    }
    package.End();
}

}  // namespace BRIVO
