#include "blt/copy.h"

#include "blt/copy_piece.h"
#include "blt/copy_placement.h"
#include "blt/subresources.h"

namespace BRIVO {

namespace {

using State = SurfaceStateDescriptor;

// --- Clipping ---

// Returns the end of a range, cut so that the range lies inside the source and, if it is moved to `target`,
// inside the destination.
u32 ClipEnd(u32 begin, u32 end, u32 sourceSize, u32 target, u32 targetSize) {
    const u64 inTarget = target < targetSize ? u64{begin} + (targetSize - target) : 0;
    return static_cast<u32>(std::min<u64>({end, sourceSize, inTarget}));
}

// If this side is a buffer, throws E_INVALIDARG unless a box that ends at these elements lies in the buffer
// and its rows do not overlap.
void RequireRowsInBuffer(const CopySurface& side, u32 right, u32 bottom, u32 back) {
    if (side.IsTexture()) return;
    const u64 row = u64{right} * side.elementSize;
    if (bottom > 1 && row > side.rowPitch) throw Exception(E_INVALIDARG);
    const u64 slices = u64{back - 1} * side.slicePitch;
    RequireBufferRange(*side.resource, side.offset, slices);
    RequireBufferRange(*side.resource, side.offset + slices, u64{bottom - 1} * side.rowPitch + row);
}

// --- Pieces ---

// A rectangle of a subresource, in the copy's elements. The position has 64 bits because rows of buffers can
// be very long.
struct Window {
    u64 x, y;
    u32 width, height;
};

Area AreaOf(const PlacedSurface& surface, const Window& window) {
    const auto left = static_cast<u32>(surface.x + window.x), top = static_cast<u32>(surface.y + window.y);
    return {left, top, left + window.width, top + window.height};
}

void DrawPiece(KernelDispatchPackage& package, const PlacedSurface& target, const Window& to,
               const PlacedSurface& source, const Window& from) {
    DrawCopyPiece(package, target.state, source.state, AreaOf(target, to), AreaOf(source, from),
                  static_cast<f32>(source.slice));
}

// If linear memory is too large for its surface state, cuts the surface down to the window.
void CutToWindow(PlacedSurface& surface, Window& window, u32 elementSize) {
    if (surface.FitsItsState()) return;
    State& state = surface.state;
    if (state.Get(State::TileMode) != 0) throw Exception(DXGI_ERROR_UNSUPPORTED);
    state.Set(State::Address, state.Get(State::Address) + (surface.y + window.y) * surface.pitch +
                                  (surface.x + window.x) * elementSize);
    state.Set(State::Width, window.width - 1);
    state.Set(State::Height, window.height - 1);
    if (window.height == 1) state.Set(State::Pitch, window.width * elementSize - 1);
    window.x = window.y = surface.x = surface.y = 0;
}

// Where a box begins on both sides, and its size.
struct Span {
    u64 targetX, sourceX, width;
    u32 targetY, sourceY, height;
};

[[gnu::cold, gnu::noinline]] void DrawLargeSurfaces(KernelDispatchPackage& package, PlacedSurface target,
                                                    PlacedSurface source, Span span, u32 elementSize) {
    const u32 maxRows = std::max(target.pitch, source.pitch) > State::Pitch.Mask() + 1 ? 1 : LargestTarget;
    for (u64 y = 0; y < span.height; y += maxRows) {
        for (u64 x = 0; x < span.width; x += LargestTarget) {
            const auto width = static_cast<u32>(std::min<u64>(span.width - x, LargestTarget));
            const auto height = static_cast<u32>(std::min<u64>(span.height - y, maxRows));
            Window to{span.targetX + x, span.targetY + y, width, height};
            Window from{span.sourceX + x, span.sourceY + y, width, height};
            PlacedSurface cutTarget = target, cutSource = source;
            CutToWindow(cutTarget, to, elementSize);
            CutToWindow(cutSource, from, elementSize);
            DrawPiece(package, cutTarget, to, cutSource, from);
        }
    }
}

[[gnu::flatten]] void DrawBox(const CopyKernelParams& copy, KernelDispatchPackage& package) {
    const ddi::Box& box = copy.box;
    const CopyElement element = ChooseCopyElementFormat(copy);
    const Span span{element.Covering(copy.x),
                    element.Covering(box.left),
                    element.Covering(box.right - box.left),
                    copy.y,
                    box.top,
                    box.bottom - box.top};
    for (u32 z = 0; z < box.back - box.front; ++z) {
        const PlacedSurface target =
            PlaceSurface(copy.destination, CopyRole::Destination, element, copy.z + z);
        const PlacedSurface source = PlaceSurface(copy.source, CopyRole::Source, element, box.front + z);
        if (target.FitsItsState() && source.FitsItsState()) [[likely]] {
            const auto width = static_cast<u32>(span.width);
            DrawPiece(package, target, {span.targetX, span.targetY, width, span.height}, source,
                      {span.sourceX, span.sourceY, width, span.height});
        } else {
            DrawLargeSurfaces(package, target, source, span, element.size);
        }
    }
}

// --- Samples ---

// The samples of depth and stencil lie side by side, so they are copied as the texels of a larger surface if
// the GPU can draw one of that size.
struct SampleGrid {
    u32 columns = 1, rows = 1;

    explicit SampleGrid(const CopyKernelParams& copy) {
        const auto isSideBySide = [](const CopySurface& side) {
            return side.state.Get(State::MultisampledStorage) != 0;
        };
        if (!isSideBySide(copy.source) || !isSideBySide(copy.destination)) [[likely]]
            return;
        const SkmResourceInfo& layout = *copy.source.layout;
        const u32 across = layout.operations->GetPhysicalMipWidth(&layout, 0) / copy.source.width;
        const u32 down = layout.operations->GetPhysicalMipHeight(&layout, 0) / copy.source.height;
        const auto fits = [&](const CopySurface& side) {
            return std::max(side.width * across, side.height * down) <= LargestTarget;
        };
        if (fits(copy.source) && fits(copy.destination)) columns = across, rows = down;
    }
    bool IsUsed() const { return columns * rows > 1; }

    CopySurface Spread(CopySurface side) const {
        side.width *= columns;
        side.height *= rows;
        side.state.Set(State::Width, side.width - 1);
        side.state.Set(State::Height, side.height - 1);
        for (const auto field : {State::SampleCount, State::SamplePalette, State::MultisampledStorage})
            side.state.Set(field, 0);
        return side;
    }
};

// Calls `draw` with the copy. If its samples are copied as texels, passes the equivalent copy between larger,
// single-sampled surfaces instead.
template <class Draw>
void WithSamplesSpread(const CopyKernelParams& copy, Draw&& draw) {
    const SampleGrid grid(copy);
    if (!grid.IsUsed()) [[likely]]
        return draw(copy);
    const ddi::Box& box = copy.box;
    draw(CopyKernelParams{grid.Spread(copy.destination),
                          grid.Spread(copy.source),
                          {box.left * grid.columns, box.top * grid.rows, 0, box.right * grid.columns,
                           box.bottom * grid.rows, 1},
                          copy.x * grid.columns,
                          copy.y * grid.rows,
                          0});
}

u32 SelectCopyKernel(const CopyKernelParams& copy) {
    if (copy.source.isTiledVolume) return BuiltinKernel::CopyFromVolume;
    return copy.destination.Samples() > 1 ? BuiltinKernel::CopySamples : BuiltinKernel::Copy;
}

CopySetup SetupOf(const CopyKernelParams& copy) {
    const CopySurface& target = copy.destination;
    const u32 width = target.IsTexture() ? target.state.Get(State::Width) + 1 : target.width;
    const u32 height = target.IsTexture() ? target.state.Get(State::Height) + 1 : target.height;
    return {SelectCopyKernel(copy), static_cast<u32>(CopyElement::Raw(target.elementSize).Covering(width)),
            height, target.state.Get(State::SampleCount)};
}

u32 SubresourceOf(const Resource& texture, u32 mip, u32 slice, u32 plane) {
    const SkmResourceInfo& layout = texture.Layout();
    return mip + (layout.highestMip + 1) * (slice + ArraySizeOf(layout) * plane);
}

}  // namespace

CopyKernelParams ClipCopy(const CopySurface& destination, u32 x, u32 y, u32 z, const CopySurface& source,
                          const ddi::Box* texels) {
    CopyKernelParams copy{destination,
                          source,
                          {0, 0, 0, source.width, source.height, source.depth},
                          BlockOf(x, destination.blockWidth),
                          BlockOf(y, destination.blockHeight),
                          z};
    ddi::Box& box = copy.box;
    if (texels != nullptr) {
        if (IsEmpty(*texels)) return {destination, source, {}};
        box = {BlockOf(texels->left, source.blockWidth),
               BlockOf(texels->top, source.blockHeight),
               texels->front,
               BlocksUpTo(texels->right, source.blockWidth),
               BlocksUpTo(texels->bottom, source.blockHeight),
               texels->back};
    }
    box.right = ClipEnd(box.left, box.right, source.width, copy.x, destination.width);
    box.bottom = ClipEnd(box.top, box.bottom, source.height, copy.y, destination.height);
    box.back = ClipEnd(box.front, box.back, source.depth, copy.z, destination.depth);
    if (IsEmpty(box)) return copy;
    RequireRowsInBuffer(source, box.right, box.bottom, box.back);
    RequireRowsInBuffer(destination, copy.x + (box.right - box.left), copy.y + (box.bottom - box.top),
                        copy.z + (box.back - box.front));
    return copy;
}

void BuildCopyKernelArgs(const CopyKernelParams& copy, KernelDispatchPackage& package) {
    WithSamplesSpread(copy, [&](const CopyKernelParams& drawn) {
        BeginCopy(package, SetupOf(drawn));
        DrawBox(drawn, package);
    });
    package.End();
}

PlaneCopyParams::Sides PlaneCopyParams::SidesOf(u32 mip, u32 slice) const {
    Sides sides{{destination, SubresourceOf(destination, mip, slice, plane)},
                {source, SubresourceOf(source, mip, slice, plane)}};
    MatchFormats(sides.destination, sides.source);
    sides.destination.AttachAuxiliary(CopyRole::Destination);
    sides.source.AttachAuxiliaryOfWholeSource();
    return sides;
}

void BuildCopyKernelArgsFlag0(const PlaneCopyParams& copy, KernelDispatchPackage& package) {
    const SkmResourceInfo &to = copy.destination.Layout(), &from = copy.source.Layout();
    const u32 slices = std::min(ArraySizeOf(to), ArraySizeOf(from));
    const u32 mips = std::min(to.highestMip, from.highestMip) + 1;
    for (u32 slice = 0; slice < slices; ++slice) {
        for (u32 mip = 0; mip < mips; ++mip) {
            const PlaneCopyParams::Sides sides = copy.SidesOf(mip, slice);
            WithSamplesSpread(ClipCopy(sides.destination, 0, 0, 0, sides.source, nullptr),
                              [&](const CopyKernelParams& drawn) {
                                  if (slice == 0 && mip == 0) BeginCopy(package, SetupOf(drawn));
                                  DrawBox(drawn, package);
                              });
        }
    }
    package.End();
}

}  // namespace BRIVO
