#include "entry/device/resource_queries.h"

#include <algorithm>
#include <bit>

#include "gpu/surface_formats.h"
#include "resources/allocation_info.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

using ddi::TextureLayout;
using siblings::SkmOffsetRequest;

ddi::ResourceAllocationInfoV1 ToV1(const ddi::ResourceAllocationInfo& info) {
    ddi::ResourceAllocationInfoV1 older{.size = info.size,
                                        .headerSize = info.headerSize,
                                        .auxiliarySize = info.auxiliarySize,
                                        .alignment = info.alignment,
                                        .headerAlignment = info.headerAlignment,
                                        .auxiliaryAlignment = info.auxiliaryAlignment,
                                        .layout = info.layout,
                                        .swizzleTransition0 = info.swizzleTransitions[0]};
    std::copy_n(info.swizzleTransitions + 1, 4, older.swizzleTransitions1To4);
    return older;
}

struct Subresource {
    u32 mip;
    u32 slice;
    u32 plane;
};

Subresource Split(const ResourceShape& shape, u32 subresource) {
    const u32 mips = std::max<u32>(shape.mipCount, 1);
    const bool isVolume = shape.dimension == ddi::ResourceDimension::Texture3D;
    const u32 slices = isVolume ? 1 : std::max<u32>(shape.depthOrArraySize, 1);
    return {subresource % mips, subresource / mips % slices, subresource / mips / slices};
}

bool IsVolume(const siblings::SkmResourceInfo& layout) {
    return layout.resourceType == siblings::SkmResourceType::Texture3D;
}

// In the standard swizzle every plane has a layout of its own, and the planes follow one another.
ddi::SubresourceInfo FindInStandardSwizzle(const Resource& resource, const Subresource& at) {
    const u32 extraPlane = std::min(at.plane, resource.ExtraPlaneCount());
    u64 base = 0;
    const siblings::SkmResourceInfo* layout = &resource.Layout();
    for (u32 i = 0; i < extraPlane; ++i) {
        base += GetStandardSwizzleSize(*layout);
        layout = resource.ExtraPlane(i).layout;
    }
    SkmOffsetRequest request{.kind = SkmOffsetRequest::PlanePlacement,
                             .arraySlice = at.slice,
                             .mip = at.mip,
                             .cubeFace = SkmOffsetRequest::NoCubeFace};
    layout->operations->QuerySubresourceOffset(layout, &request);
    return {.offset = base + request.offset,
            .rowPitch = request.rowPitch,
            .depthPitch = IsVolume(*layout) ? request.depthPitch : 0};
}

// Whether subresources can be addressed by tiles. Most textures with several mips or samples cannot.
bool IsAddressedByTiles(const siblings::SkmResourceInfo& layout) {
    const u32 kind = GetTilingKind(layout);
    const bool hasPlainMips =
        layout.highestMip == 0 || (layout.flags2 & siblings::SkmFlags2::StandardSwizzle) != 0 ||
        (layout.resourceType != siblings::SkmResourceType::Texture2D && !IsVolume(layout));
    return hasPlainMips && std::has_single_bit(layout.bitsPerElement) && layout.sampleCount <= 1 &&
           kind != TilingKind::Stencil && kind != TilingKind::Linear;
}

// A volume's tiles of 64 KiB hold several slices.
u32 SlicesPerTile(const siblings::SkmResourceInfo& layout, bool has64KTiles) {
    if (!has64KTiles) return 1;
    return layout.bitsPerElement <= 16 ? 32 : 16;
}

// Chroma elements hold two values. If the luma has 8 bits, chroma tiles of 64 KiB are wider, and a row has
// half as many.
u32 TilesPerRow(const siblings::SkmResourceInfo& layout, bool has64KTiles, bool isChroma) {
    const u32 tiles = GetTilesPerRow(layout);
    return isChroma && has64KTiles && layout.bitsPerElement == 8 ? tiles / 2 : tiles;
}

ddi::SubresourceInfo FindTile(const Resource& resource, const Subresource& at) {
    const siblings::SkmResourceInfo& layout = resource.Layout();
    const bool isStencil = resource.HasStencilFormat() && at.plane != 0;  // its tiles cannot be addressed
    if (isStencil || !IsAddressedByTiles(layout)) return {};
    // Layouts of planar formats number their planes from 1.
    const bool isPlanar = SurfaceFormatOf(resource.Shape().format).planes != 0;
    SkmOffsetRequest request{.kind = SkmOffsetRequest::SubresourcePlacement,
                             .arraySlice = at.slice,
                             .mip = at.mip,
                             .cubeFace = SkmOffsetRequest::NoCubeFace,
                             .plane = isPlanar ? at.plane + 1 : at.plane};
    layout.operations->QuerySubresourceOffset(&layout, &request);
    const bool has64KTiles = (layout.flags3 & siblings::SkmTiling::Tiles64K) != 0;
    const u64 slicePitch = IsVolume(layout) ? layout.operations->GetArrayPitch(&layout) * layout.pitch : 0;
    return {
        .offset = request.tileOffset,
        .rowPitch = TilesPerRow(layout, has64KTiles, isPlanar && at.plane != 0) * u64{GetTileSize(layout)},
        .depthPitch = slicePitch * SlicesPerTile(layout, has64KTiles),
        .tileX = static_cast<u16>(request.xOffset),
        .tileY = static_cast<u16>(request.yOffset)};
}

}  // namespace

void CheckResourceAllocationInfo(Device& device, const ddi::ResourceDescription* description,
                                 u32 optimization, u32 alignmentRestriction, u32,
                                 ddi::ResourceAllocationInfo* info) {
    constexpr u32 OptimizedForDisplay = 4;
    *Require(info) = {};
    ddi::ResourceDescription asked = *Require(description);
    OverrideMipCount(asked);
    *info = ReportAllocation(device, {device, asked, alignmentRestriction},
                             (optimization & OptimizedForDisplay) != 0);
}

void CheckResourceAllocationInfo_v4(Device& device, const ddi::ResourceDescription* description,
                                    u32 optimization, u32 alignmentRestriction, u32 visibleNodes,
                                    ddi::ResourceAllocationInfoV1* info) {
    *Require(info) = {};
    ddi::ResourceAllocationInfo newer;
    CheckResourceAllocationInfo(device, description, optimization, alignmentRestriction, visibleNodes,
                                &newer);
    *info = ToV1(newer);
}

void CheckExistingResourceAllocationInfo(Device&, const Resource& resource,
                                         ddi::ResourceAllocationInfo* info) {
    *Require(info) = resource.AllocationInfo();
}

void CheckExistingResourceAllocationInfo_v2(Device&, const Resource& resource,
                                            ddi::ResourceAllocationInfoV1* info, u32* allocation) {
    *Require(info) = ToV1(resource.AllocationInfo());
    *Require(allocation) = resource.Allocation();
}

void CheckSubresourceInfo(Device&, const Resource& resource, u32 subresource, ddi::SubresourceInfo* info) {
    *Require(info) = {};
    const u32 layout = resource.Shape().layout;
    const Subresource at = Split(resource.Shape(), subresource);
    if (layout == TextureLayout::Standard64K) {
        *info = FindInStandardSwizzle(resource, at);
    } else if (layout == TextureLayout::Undefined64K ||
               (layout >= TextureLayout::TiledY && layout <= TextureLayout::LastOfMode1)) {
        *info = FindTile(resource, at);
    }
}

u64 CheckResourceVirtualAddress(Device&, const Resource& resource) {
    return base::CanonicalAddress(resource.GpuAddress());
}

u32 CheckResourceAllocationHandle(Device&, const Resource& resource) {
    return resource.Allocation();
}

}  // namespace BRIVO
