#include "blt/copy_format.h"

#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

using F = GpuFormat;
using State = SurfaceStateDescriptor;
using siblings::SkmFormatCode;
using siblings::SkmResourceType;

constexpr u32 WidestElement = 16;

// --- With an auxiliary surface ---

// If the layout has one of the memory-layout module's own formats, the compression depends on it. The copy
// must then use that format or its unsigned equivalent.
GpuFormat MapAuxCompatibleFormat(const CopySurface& compressed, GpuFormat format) {
    constexpr u32 LastOwnCode = 334;
    constexpr GpuFormat LastHardwareCode{511};
    constexpr struct {
        u32 layoutCode, unsignedCode;
    } Substitutes[] = {{325, 106}, {326, 147}, {328, 180}, {330, 188}, {331, 196}, {332, 204}, {359, 180}};
    const u32 code = compressed.layout->format;
    if ((code < SkmFormatCode::Bits8 || code > LastOwnCode) && format <= LastHardwareCode) return format;
    for (const auto& substitute : Substitutes) {
        if (substitute.layoutCode == code)
            return AskForGpuFormat(*compressed.layout, substitute.unsignedCode);
    }
    return AskForGpuFormat(*compressed.layout, code);
}

// Replaces formats that would not pass through the sampler bit for bit.
GpuFormat MapToUintFormat(GpuFormat format) {
    switch (format) {
        case F::R16G16B16A16_SNORM:
        case F::R16G16B16A16_FLOAT:
            return F::R16G16B16A16_UINT;
        case F::R8G8B8A8_UNORM_SRGB:
        case F::R8G8B8A8_SNORM:
        case F::R11G11B10_FLOAT:
        case F::B8G8R8X8_UNORM:
        case F::B8G8R8X8_UNORM_SRGB:
            return F::R8G8B8A8_UINT;
        case F::R16G16_SNORM:
        case F::R16G16_FLOAT:
            return F::R16G16_UINT;
        default:
            return format;
    }
}

GpuFormat FormatWithAuxiliary(const CopySurface& destination, const CopySurface& source) {
    using Mode = State::AuxiliaryMode;
    if (source.AuxMode() == Mode::HierarchicalDepth)
        return source.elementSize == 2 ? F::R16_UNORM : F::R32_FLOAT;
    // Uses the destination's format if the source has a block format, in which the GPU cannot draw, or is a
    // plane, of which only the element size is known.
    const bool isPlain = source.blockWidth == 1 && source.plane == CopySurface::Plane::Color;
    const ddi::Format own = isPlain ? source.format : destination.format;
    const GpuFormat format =
        AskForGpuFormat(*source.layout, static_cast<u32>(SurfaceFormatOf(own).layoutCode));
    for (const CopySurface* side : {&source, &destination}) {
        if (side->AuxMode() == Mode::LosslessCompression)
            return MapToUintFormat(MapAuxCompatibleFormat(*side, format));
    }
    // Without lossless compression, single-sampled surfaces have only fast clears, which mark blocks of
    // memory whatever the format of the elements.
    if (destination.Samples() == 1) return RawFormat::OfSize(source.elementSize);
    return format;
}

// --- Without an auxiliary surface ---

u32 TypeOf(const CopySurface& side) {
    if (side.IsTexture()) return side.layout->resourceType;
    return side.height > 1 ? SkmResourceType::Texture2D : SkmResourceType::Texture1D;
}

u32 TilingOf(const CopySurface& side) {
    return side.IsTexture() ? GetTilingKind(*side.layout) : TilingKind::Linear;
}

// Whether copies must not join elements, because their size decides where they lie in memory, or because it
// is not worthwhile.
bool KeepsItsElements(const CopySurface& side) {
    using siblings::SkmTiling;
    if ((side.layout->flags1 & siblings::SkmFlags1::MappedByModule) != 0 ||
        (side.layout->flags3 & (SkmTiling::Stencil | SkmTiling::Tiles64K)) != 0 || side.layoutPlane != 0) {
        return true;
    }
    if (side.blockWidth > 1 && side.width <= side.blockWidth) return true;
    return TypeOf(side) == SkmResourceType::Texture1D &&
           (side.slice != 0 || TilingOf(side) == TilingKind::Linear);
}

bool CanBeWidened(const CopySurface& destination, const CopySurface& source) {
    const u32 type = TypeOf(source);
    if (type != TypeOf(destination) || type > SkmResourceType::Texture2D) return false;
    const u32 from = TilingOf(source), to = TilingOf(destination);
    return std::has_single_bit(source.elementSize) && (from == to || std::max(from, to) == TilingKind::Y);
}

u32 AlignmentOf(const CopySurface& side) {
    return 2u << std::max(side.state.Get(State::HorizontalAlignment), 1u);
}

// Whether the GPU, which computes where a mip lies, finds the same place with joined elements. For this, the
// widths of all mips to the left must be multiples of `step`. Only the second mip lies to the left of the
// third and smaller ones, but in a one-dimensional texture, all larger mips do.
bool KeepsMipInPlace(const CopySurface& side, u32 step) {
    const auto hasWholeSteps = [&](u32 mip) {
        const u32 texels = std::max(static_cast<u32>(side.layout->width) >> mip, 1u);
        return BlocksUpTo(texels, side.blockWidth) % step == 0;
    };
    if (TypeOf(side) != SkmResourceType::Texture1D) return side.mip < 2 || hasWholeSteps(1);
    for (u32 before = 0; before < side.mip; ++before) {
        if (!hasWholeSteps(before)) return false;
    }
    return true;
}

// The size of the largest group of elements that can be moved as one.
u32 Widen(const CopyKernelParams& copy) {
    const u32 samples = copy.destination.Samples(), size = copy.source.elementSize;
    const u32 edges = copy.box.left | copy.x | (copy.box.right - copy.box.left) | copy.source.width |
                      copy.destination.width;
    const u32 groupsOfPixels = samples == 1 ? 1 : samples < 8 ? 2 : 4;
    const u32 alignment = std::max(AlignmentOf(copy.source), AlignmentOf(copy.destination));
    const auto keepsMips = [&](u32 joined) {
        return KeepsMipInPlace(copy.source, joined * alignment) &&
               KeepsMipInPlace(copy.destination, joined * alignment);
    };
    u32 joined = WidestElement / size;
    while (joined > 1 && ((edges & (joined * groupsOfPixels - 1)) != 0 || !keepsMips(joined))) joined /= 2;
    return joined * size;
}

}  // namespace

[[gnu::flatten]] CopyElement ChooseCopyElementFormat(const CopyKernelParams& copy) {
    const CopySurface &destination = copy.destination, &source = copy.source;
    const u32 own = source.elementSize;
    const CopyElement raw = CopyElement::Raw(own);
    if ((destination.AuxMode() | source.AuxMode()) != 0 && raw.size == own)
        return {FormatWithAuxiliary(destination, source), own, own};
    if (KeepsItsElements(destination) || KeepsItsElements(source)) return raw;

    // Elements must lie at multiples of their size.
    const u64 wanted = CanBeWidened(destination, source) ? Widen(copy) : raw.size;
    const auto size = 1u << std::countr_zero(wanted | destination.offset | source.offset);
    return {RawFormat::OfSize(size), size, own};
}

}  // namespace BRIVO
