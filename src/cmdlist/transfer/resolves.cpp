#include "cmdlist/transfer/resolves.h"

#include "blt/copy.h"
#include "blt/layout_surface.h"
#include "blt/resolve.h"
#include "blt/resolve_kernels.h"
#include "blt/subresources.h"
#include "cmdlist/transfer/aux_state.h"
#include "cmdlist/transfer/copies.h"
#include "cmdlist/transfer/recorder.h"
#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

using ddi::Format;
using ddi::ResolveMode;

struct ResolveCall {
    const Resource& destination;
    u32 destinationSubresource;
    u32 x, y;
    const Resource& source;
    u32 sourceSubresource;
    const ddi::Rect* rect;
    Format format;
    ResolveMode mode;
    bool isRegion;
};

// --- With a kernel ---

// The formats in which the kernel accesses the surfaces. Depth and stencil are stored apart, so each is
// resolved in a format of its own.
struct ResolveFormats {
    Format source;
    Format destination;
    bool isStencil = false;
};

bool IsInStencil(const Resource& texture, u32 subresource) {
    return texture.Stencil() && subresource >= SubresourcesOfPlane(texture.Layout());
}

// The format of the call may be that of the plane, or that of the whole texture.
ResolveFormats FormatsOf(const ResolveCall& call) {
    const Format format = call.format;
    if (format == Format::X24_TYPELESS_G8_UINT || format == Format::X32_TYPELESS_G8X24_UINT ||
        IsInStencil(call.source, call.sourceSubresource))
        return {Format::R8_UINT, Format::R8_UINT, true};
    const Format family = SurfaceFormatOf(format).family;
    if (family == Format::R24G8_TYPELESS) return {Format::D24_UNORM_S8_UINT, Format::R32_UINT};
    if (family == Format::R32G8X24_TYPELESS) return {Format::R32_FLOAT, Format::R32_FLOAT};
    return {format, format};
}

bool Fits(const Resource& texture, const ResolveFormats& formats) {
    if (texture.IsBuffer()) return false;
    if (formats.isStencil) return static_cast<bool>(texture.Stencil());
    const SurfaceFormat &own = SurfaceFormatOf(texture.Shape().format),
                        &wanted = SurfaceFormatOf(formats.source);
    return texture.Layout().bitsPerElement == wanted.bits && own.BlockWidth() == 1 &&
           wanted.BlockWidth() == 1;
}

u32 ChooseKernel(const ResolveCall& call, Format format) {
    const u32 samples = call.source.Shape().sampleCount;
    const ResolveOperation operation = call.mode == ResolveMode::Minimum   ? ResolveOperation::Minimum
                                       : call.mode == ResolveMode::Maximum ? ResolveOperation::Maximum
                                                                           : ResolveOperation::Average;
    if (format == Format::D24_UNORM_S8_UINT)
        return SelectDepthResolveKernel(samples, operation, DispatchWidthCode::Pixels16);
    if (SurfaceFormatOf(format).Is(SurfaceFormat::Integer))
        return SelectIntegerResolveKernel(samples, operation, DispatchWidthCode::Pixels16);
    const bool isLight = operation == ResolveOperation::Average && samples <= 4;
    return SelectResolveKernel(samples, operation,
                               isLight ? DispatchWidthCode::Pixels32 : DispatchWidthCode::Pixels16,
                               call.source.HasAuxiliary(AuxMask::MultisampleControl));
}

Area AreaOf(const Resource& texture, u32 subresource) {
    const SkmResourceInfo& layout = texture.Layout();
    const u32 mip = SubresourceRange::One(layout, subresource).firstMip;
    return {0, 0, layout.operations->GetMipWidth(&layout, mip),
            layout.operations->GetMipHeight(&layout, mip)};
}

// The region to resolve, cut down to what lies in both subresources.
ResolveRegion RegionOf(const ResolveCall& call) {
    const SubresourceRange to = SubresourceRange::One(call.destination.Layout(), call.destinationSubresource);
    const SubresourceRange from = SubresourceRange::One(call.source.Layout(), call.sourceSubresource);
    const Area target = AreaOf(call.destination, call.destinationSubresource);
    Area source = AreaOf(call.source, call.sourceSubresource);
    if (call.rect != nullptr) source = Clip(*call.rect, source.right, source.bottom);
    if (source.IsEmpty() || call.x >= target.right || call.y >= target.bottom) return {};
    const u32 width = std::min(source.Width(), target.right - call.x);
    const u32 height = std::min(source.Height(), target.bottom - call.y);
    return {.destination = {call.x, call.y, call.x + width, call.y + height},
            .source = {source.left, source.top, source.left + width, source.top + height},
            .destinationMip = to.firstMip,
            .destinationFirstSlice = to.firstSlice,
            .sourceFirstSlice = from.firstSlice,
            .sliceCount = 1};
}

void EmitResolveFlushes(const Device& device, CommandBuffer& buffer) {
    EmitReadInvalidate(buffer);
    EmitVertexFetchInvalidate(device, buffer);
    EmitFlushWithFenceWrite(device, buffer);
}

void ResolveWithKernel(CommandList& list, const ResolveCall& call) {
    const ResolveFormats formats = FormatsOf(call);
    if (!Fits(call.destination, formats) || !Fits(call.source, formats) ||
        call.destination.Layout().sampleCount > 1)
        return;
    const ResolveRegion region = RegionOf(call);
    const ResolveKernelParams params{
        .destination = {call.destination, GetTargetFormat(call.destination, formats.destination)},
        .source = {call.source, GetTargetFormat(call.source, formats.source)},
        .regions = {&region, 1},
        .resolvesStencil = formats.isStencil,
        .regionGiven =
            call.isRegion || call.source.Layout().arraySize > 1 || call.destination.Layout().arraySize > 1,
        .kernel = ChooseKernel(call, formats.source)};

    KernelDispatchPackage package = BeginBuiltIn(list);
    EmitResolveFlushes(list.device, package.commands);
    if (params.kernel != BuiltinKernel::None && !region.destination.IsEmpty()) {
        if (call.destination.HasAuxiliary(AuxMask::Lossless))
            UpdateClearColorFormat(list, call.destination, formats.destination);
        BuildResolveKernelArgs(params, package);
    }
    EmitResolveFlushes(list.device, package.commands);
}

// --- As a copy ---

// The box to copy. Without a rectangle it reaches beyond any source.
ddi::Box BoxOf(const ResolveCall& call) {
    if (call.rect == nullptr) return {0, 0, 0, ~0u, ~0u, ~0u};
    const Area area = Clip(*call.rect, ~0u, ~0u);
    return {area.left, area.top, 0, area.right, area.bottom, 1};
}

void CopyInsteadOfResolve(CommandList& list, const ResolveCall& call) {
    const ddi::Box box = BoxOf(call);
    CopySubresourceRegion(list, call.destination, call.destinationSubresource, call.x, call.y, 0, call.source,
                          call.sourceSubresource, &box);
}

// Makes a side use the format of the call, if that fits its elements. The color of a fast clear is read in
// this format, as a typeless texture has none of its own.
void TakeResolveFormat(CopySurface& side, Format format) {
    const SurfaceFormat& row = SurfaceFormatOf(format);
    if (side.plane == CopySurface::Plane::Color && row.bits == 8 * side.elementSize && row.BlockWidth() == 1)
        side.format = format;
}

// Decompresses with a copy of every sample, which reads colors through the source's auxiliary surface.
void Decompress(CommandList& list, const ResolveCall& call) {
    CopySurface destination(call.destination, call.destinationSubresource);
    CopySurface source(call.source, call.sourceSubresource);
    MatchFormats(destination, source);
    if (!HasDepthOrStencil(call.destination)) destination.AttachAuxiliary(CopyRole::Destination);
    if (!HasDepthOrStencil(call.source)) source.AttachAuxiliary(CopyRole::Source);
    const ddi::Box box = BoxOf(call);
    const CopyKernelParams copy = ClipCopy(destination, call.x, call.y, 0, source, &box);

    KernelDispatchPackage package = BeginBuiltIn(list);
    EmitFencedCopyFlushes(list);
    NoteCompressedFormats(list, destination, source);
    for (CopySurface* side : {&destination, &source}) TakeResolveFormat(*side, call.format);
    if (!IsEmpty(copy.box)) BuildCopyKernelArgs(copy, package);
    EmitFencedCopyFlushes(list);
}

void Resolve(CommandList& list, const ResolveCall& call) {
    if (call.mode > ResolveMode::Average) return;  // sampler feedback is not resolved
    if (call.source.Shape().sampleCount == 1 || list.device.passes.replacesMultisampling)
        return CopyInsteadOfResolve(list, call);
    if (call.mode == ResolveMode::Decompress) return Decompress(list, call);
    ResolveWithKernel(list, call);
}

}  // namespace

void ResourceResolveSubresource(CommandList& list, const Resource& destination, u32 destinationSubresource,
                                const Resource& source, u32 sourceSubresource, Format format) {
    Resolve(list, {destination, destinationSubresource, 0, 0, source, sourceSubresource, nullptr, format,
                   ResolveMode::Average, false});
}

void ResourceResolveSubresourceRegion(CommandList& list, const Resource& destination,
                                      u32 destinationSubresource, u32 x, u32 y, const Resource& source,
                                      u32 sourceSubresource, const ddi::Rect* rect, Format format,
                                      ResolveMode mode) {
    Resolve(list,
            {destination, destinationSubresource, x, y, source, sourceSubresource, rect, format, mode, true});
}

}  // namespace BRIVO
