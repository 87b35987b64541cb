#include "resources/resource_layouts.h"

#include <algorithm>

#include "resources/layout_queries.h"

namespace BRIVO {

namespace {

using ddi::TextureLayout;

u32 TileShapeLayout(u32 resourceType, u32 bits) {
    if (resourceType == siblings::SkmResourceType::Texture2D) {
        if (bits == 8) return TextureLayout::Tiles2DOf8Bits;
        if (bits == 16 || bits == 32) return TextureLayout::Tiles2DOf32Bits;
        if (bits == 64 || bits == 128) return TextureLayout::Tiles2DOf128Bits;
    }
    if (resourceType == siblings::SkmResourceType::Texture3D) {
        if (bits == 8 || bits == 16) return TextureLayout::Tiles3DOf16Bits;
        if (bits == 32) return TextureLayout::Tiles3DOf32Bits;
        if (bits == 64 || bits == 128) return TextureLayout::Tiles3DOf128Bits;
    }
    return 0;
}

u32 ReportedLayout(const SkmResourceInfo& main, u32 wantedLayout, u32 resourceType) {
    if ((main.flags2 & siblings::SkmFlags2::Linear) != 0) return TextureLayout::RowMajor;
    if ((main.flags3 & siblings::SkmTiling::Tiles64K) == 0) {
        if ((main.flags3 & siblings::SkmTiling::Y) != 0) return TextureLayout::TiledY;
        return (main.flags3 & siblings::SkmTiling::X) != 0 ? TextureLayout::TiledX : TextureLayout::Unknown;
    }
    const bool namesTileShape = wantedLayout == TextureLayout::Undefined64K ||
                                (main.flags0 & siblings::SkmFlags0::StandardTileShape) != 0;
    if (wantedLayout == TextureLayout::Standard64K || !namesTileShape) return wantedLayout;
    return TileShapeLayout(resourceType, main.bitsPerElement);
}

u64 StandardSwizzleSize(const ResourceLayouts& layouts) {
    u64 size = GetStandardSwizzleSize(*layouts.main);
    for (const siblings::OwnedLayout& plane : layouts.planes) {
        if (plane) size += GetStandardSwizzleSize(*plane);
    }
    return size;
}

// The auxiliary surfaces follow the main one and its planes, each at its own alignment.
void PlaceAuxiliaries(ResourceLayouts& layouts) {
    ddi::ResourceAllocationInfo& info = layouts.info;
    u64 end = info.size;
    for (u32 surface = 0; surface < AuxSurface::Count; ++surface) {
        const SkmResourceInfo* layout = layouts.auxiliaries[surface].get();
        if (layout == nullptr) continue;
        const u64 size = siblings::GetAllocationSize(*layout);
        layouts.auxOffsets[surface] = base::AlignUp(end, layout->alignment);
        end = layouts.auxOffsets[surface] + size;
        info.auxiliarySize = base::AlignUp(info.auxiliarySize + size, layout->alignment);
        if (surface != AuxSurface::ClearColor) info.auxiliaryAlignment = layout->alignment;
    }
    // The size that is reported before a creation must be enough for what the creation lays out.
    info.auxiliarySize = std::max(info.auxiliarySize, end - info.size);
}

void DescribeMemory(ResourceLayouts& layouts, const LayoutRequest& request) {
    ddi::ResourceAllocationInfo& info = layouts.info;
    const SkmResourceInfo& main = *layouts.main;
    info.layout = ReportedLayout(main, request.textureLayout, request.main.resourceType);
    info.size = info.layout == TextureLayout::Standard64K ? StandardSwizzleSize(layouts)
                                                          : siblings::GetAllocationSize(main);
    info.alignment = main.alignment;
    info.headerAlignment = 1;
    info.auxiliaryAlignment = request.auxMask != 0 ? main.alignment : 1;
    const bool isTiled = info.layout >= TextureLayout::TiledY;
    std::fill(std::begin(info.swizzleTransitions), std::end(info.swizzleTransitions), isTiled ? 0xFF : 0);
}

}  // namespace

ResourceLayouts LayOut(siblings::SkmClient& client, const LayoutRequest& request) {
    ResourceLayouts layouts;
    layouts.main.reset(client.operations->CreateLayout(&client, &request.main));
    if (!layouts.main) return layouts;
    for (u32 plane = 0; plane < request.planeCount; ++plane) {
        layouts.planes[plane] = siblings::CreateLayout(client, request.plane);
    }
    for (u32 surface = 0; surface < AuxSurface::Count; ++surface) {
        const LayoutRequestSlot& auxiliary = request.auxiliaries[surface];
        if (auxiliary.isPresent && !auxiliary.isInsideMain) {
            layouts.auxiliaries[surface] = siblings::CreateLayout(client, auxiliary.description);
        }
    }
    DescribeMemory(layouts, request);
    PlaceAuxiliaries(layouts);
    return layouts;
}

ddi::ResourceAllocationInfo DescribeOpened(const SkmResourceInfo& main) {
    constexpr std::size_t KnownTransitions = 5;
    ddi::ResourceAllocationInfo info{
        .size = siblings::GetAllocationSize(main),
        .alignment = main.alignment,
        .headerAlignment = 1,
        .auxiliaryAlignment = 1,
        .layout = ReportedLayout(main, TextureLayout::Standard64K, main.resourceType),
    };
    std::fill_n(info.swizzleTransitions, KnownTransitions, info.layout >= TextureLayout::TiledY ? 0xFF : 0);
    return info;
}

}  // namespace BRIVO
