#include "resources/layout_queries.h"

#include <algorithm>

#include "base/bytes.h"

namespace BRIVO {

namespace {

using siblings::SkmFeatures;
using siblings::SkmFlags0;
using siblings::SkmFlags1;
using siblings::SkmFlags2;
using siblings::SkmTiling;

constexpr u32 In64KTiles = SkmTiling::Block64K | SkmTiling::Tiles64K;

bool Has(u32 word, u32 flags) {
    return (word & flags) != 0;
}

i32 ProductFamily(const SkmResourceInfo& layout) {
    return layout.client->operations->GetPlatform(layout.client)->productFamily;
}

bool HasNewerTiling(const SkmResourceInfo& layout) {
    return Has(layout.client->operations->GetFeatures(layout.client)->tiling, 0x80);
}

u32 RowUnit(const SkmResourceInfo& layout, i32 tileMode) {
    return layout.client->operations->GetPlatform(layout.client)->tileModes[tileMode].rowUnit;
}

// Converts an alignment from texels to blocks if the GPU expects blocks.
u32 AlignmentInElements(const SkmResourceInfo& layout, u32 alignment, u8 siblings::SkmFormat::* divisor) {
    if (ProductFamily(layout) < 12 || Has(layout.flags3, In64KTiles)) return alignment;
    return alignment / std::max<u32>(layout.context->formats->formats[layout.format].*divisor, 1);
}

u32 GetHAlignElements(const SkmResourceInfo& layout) {
    return AlignmentInElements(layout, layout.horizontalAlignment, &siblings::SkmFormat::horizontalDivisor);
}

u32 CodeOfElements(u32 alignment) {
    return alignment == 8 ? 2 : alignment == 16 ? 3 : 1;
}

u32 CodeOfBytes(u32 alignment) {
    switch (alignment) {
        case 32:
            return 1;
        case 64:
            return 2;
        case 128:
        case 256:
            return 3;
        default:
            return 0;
    }
}

// The number of sample columns side by side in the tiles of a depth or stencil surface.
u32 SampleColumns(const SkmResourceInfo& layout) {
    if (!Has(layout.flags0, SkmFlags0::DepthOrStencil) || !Has(layout.flags3, In64KTiles)) return 1;
    const u32 features = layout.context->features;
    const u32 bits = layout.bitsPerElement;
    const bool isLayoutB = Has(features, SkmFeatures::SampleLayoutB);
    const u32 otherwise = Has(features, SkmFeatures::SampleLayoutA) ? 4 : 2;
    switch (layout.sampleCount) {
        case 2:
            return isLayoutB && bits == 128 ? 1 : 2;
        case 4:
            return 2;
        case 8:
            return isLayoutB ? (bits == 32 || bits == 8 ? 2 : 4) : otherwise;
        case 16:
            return isLayoutB ? (bits == 64 ? 8 : 4) : otherwise;
        default:
            return 1;
    }
}

// Despite the name: the tiles in one row, for one column of samples.
u32 GetArrayPitchRows(const SkmResourceInfo& layout) {
    return GetTilesPerRow(layout) / SampleColumns(layout);
}

bool HasMultisampleControlInside(const SkmResourceInfo& layout) {
    return layout.hasMultisampleControl != 0 && Has(layout.flags0, SkmFlags0::Compression) &&
           (layout.sampleCount > 1 || Has(layout.flags0, SkmFlags0::Depth));
}

bool LacksCompression(const SkmResourceInfo& layout) {
    return Has(layout.context->features, SkmFeatures::RestrictedAuxiliaries) &&
           !Has(layout.flags0, SkmFlags0::StandardTileShape);
}

u64 ClearColorOffset(const SkmResourceInfo& layout) {
    constexpr u32 AtEnd = SkmFlags0::HierarchicalDepth | SkmFlags0::ClearColorInside;
    if (!Has(layout.flags1, SkmFlags1::AuxInside)) {
        if ((layout.flags0 & AtEnd) == AtEnd) return layout.mainSize - 8;
        const bool isState =
            Has(layout.flags0, SkmFlags0::ClearState) && !Has(layout.flags0, SkmFlags0::Compression);
        return isState ? layout.mainSize : 0;
    }
    if (!Has(layout.flags0, SkmFlags0::ClearState | SkmFlags0::ClearColorInside)) return 0;
    const bool followsMain =
        Has(layout.context->features, SkmFeatures::MultisampleState) && layout.sampleCount > 1;
    return layout.mainSize + (followsMain ? 0 : layout.colorAuxSize);
}

u64 ClearColorSize(const SkmResourceInfo& layout) {
    if (!Has(layout.flags1, SkmFlags1::AuxInside) && Has(layout.flags0, SkmFlags0::HierarchicalDepth))
        return 8;
    if (!Has(layout.context->features, SkmFeatures::MultisampleState)) return layout.auxStateSize;
    return layout.sampleCount > 1 ? layout.colorAuxSize : 0;
}

}  // namespace

u32 GetTileModeCode(const SkmResourceInfo& layout) {
    const u32 tiling = layout.flags3;
    if (HasNewerTiling(layout)) {
        if (Has(layout.flags2, SkmFlags2::Linear)) return 0;
        return Has(tiling, SkmTiling::Stencil) ? 1 : Has(tiling, SkmTiling::X) ? 2 : 3;
    }
    if (Has(tiling, SkmTiling::Block4K | SkmTiling::Y)) return 3;
    if (Has(tiling, SkmTiling::Block64K | SkmTiling::Tiles64KMode2)) return 1;
    return Has(tiling, SkmTiling::X) ? 2 : 0;
}

u32 GetTileWalkCode(const SkmResourceInfo& layout) {
    if (!Has(layout.flags3, SkmTiling::Tiles64K) || !HasNewerTiling(layout)) return 0;
    return Has(layout.flags3, SkmTiling::Tiles64KMode1) ? 1 : 2;
}

u32 GetHAlignCode(const SkmResourceInfo& layout) {
    if (ProductFamily(layout) < 11) return layout.horizontalAlignment == 8 ? 1 : 0;
    if (Has(layout.flags3, In64KTiles)) return 1;
    const u32 elements = GetHAlignElements(layout);
    if (HasNewerTiling(layout)) return CodeOfElements(elements);
    const u32 bits = layout.bitsPerElement;
    const bool isThreeParts = bits == 24 || bits == 48 || bits == 96;
    return CodeOfBytes(isThreeParts ? elements : elements * (bits / 8));
}

u32 GetVAlignCode(const SkmResourceInfo& layout) {
    if (ProductFamily(layout) < 11) return layout.verticalAlignment == 4 ? 1 : 0;
    if (Has(layout.flags3, In64KTiles)) return 1;
    return CodeOfElements(
        AlignmentInElements(layout, layout.verticalAlignment, &siblings::SkmFormat::verticalDivisor));
}

u32 GetTilingKind(const SkmResourceInfo& layout) {
    const u32 tiling = layout.flags3;
    if (Has(tiling, SkmTiling::Stencil)) return TilingKind::Stencil;
    if (Has(tiling, SkmTiling::X)) return TilingKind::X;
    if (Has(tiling, SkmTiling::Y)) return TilingKind::Y;
    if (Has(tiling, SkmTiling::Block4K)) return TilingKind::Block4K;
    return Has(tiling, SkmTiling::Block64K) ? TilingKind::Block64K : TilingKind::Linear;
}

bool HasTileWalkTiling(const SkmResourceInfo& layout, u32 footprintDepth) {
    return (layout.resourceType == siblings::SkmResourceType::Texture3D || footprintDepth > 1) &&
           GetTilingKind(layout) == TilingKind::Y && GetTileWalkCode(layout) != 0;
}

u32 GetAuxWidthForMip(const SkmResourceInfo& layout, u32 mip) {
    // Without multisampling, a coarse pixel covers this many bits of a row, and the number of coarse pixels
    // is even.
    constexpr u32 BitsOfPixel = 2048;
    const u32 width = std::max(static_cast<u32>(layout.width) >> mip, 1u);
    switch (layout.sampleCount) {
        case 1:
            return 2 * base::DivideUp(width * layout.bitsPerElement, 2 * BitsOfPixel);
        case 2:
        case 4:
            return base::DivideUp(width, 8);
        case 8:
            return base::DivideUp(width, 2);
        default:
            return width;
    }
}

u32 GetQPitch(const SkmResourceInfo& layout) {
    if (!Has(layout.flags1, SkmFlags1::AuxInside)) return GetArrayPitchRows(layout);
    const u32 unit = RowUnit(layout, layout.auxTileMode);
    return unit != 0 ? static_cast<u32>(layout.auxPitch / unit) : 0;
}

u32 GetTilesPerRow(const SkmResourceInfo& layout) {
    const u32 unit = RowUnit(layout, layout.tileMode);
    return unit != 0 ? static_cast<u32>(layout.pitch / unit) : 0;
}

u32 GetTileSize(const SkmResourceInfo& layout) {
    return Has(layout.flags3, SkmTiling::Tiles64K) ? 0x10000 : 0x1000;
}

u32 GetSurfacePitch(const SkmResourceInfo& layout) {
    constexpr u32 ScaledByPitchFactor = 1u << 10;
    siblings::SkmClient* client = layout.client;
    if (!Has(layout.flags1, SkmFlags1::AuxInside)) return layout.operations->GetArrayPitch(&layout);
    if (client->operations->IsPlanarFormat(client, layout.format)) return layout.planarAuxArrayPitch;
    const bool isScaled = Has(layout.flags676, ScaledByPitchFactor);
    return layout.auxArrayPitch * (isScaled ? client->operations->GetPlatform(client)->pitchFactor : 1);
}

u64 GetAuxSurfaceOffset(const SkmResourceInfo& layout, AuxInside surface) {
    if (surface == AuxInside::ClearColor) return ClearColorOffset(layout);
    if (!Has(layout.flags1, SkmFlags1::AuxInside) || LacksCompression(layout)) return 0;
    return layout.mainSize + (HasMultisampleControlInside(layout) ? layout.firstAuxSize : 0);
}

u64 GetAuxSurfaceSize(const SkmResourceInfo& layout, AuxInside surface) {
    if (surface == AuxInside::ClearColor) return ClearColorSize(layout);
    if (LacksCompression(layout)) return 0;
    return HasMultisampleControlInside(layout) ? layout.secondAuxSize : layout.colorAuxSize;
}

u64 GetStandardSwizzleSize(const SkmResourceInfo& layout) {
    siblings::SkmOffsetRequest request{.kind = siblings::SkmOffsetRequest::StandardSwizzleSize};
    request.offset = ~u64{0};
    layout.operations->QuerySubresourceOffset(&layout, &request);
    return request.offset;
}

}  // namespace BRIVO
