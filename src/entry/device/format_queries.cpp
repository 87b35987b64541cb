#include "entry/device/format_queries.h"

#include "core/adapter.h"
#include "ddi/tiles.h"
#include "gpu/surface_formats.h"
#include "resources/resource.h"
#include "siblings/skm_allocation.h"

namespace BRIVO {

namespace {

using ddi::Format;

void RequireFormat(Format format, SourcePlace place = SourcePlace::Here()) {
    if (format == Format::Unknown || format > Format::B4G4R4A4_UNORM) throw Exception(E_INVALIDARG, place);
}

// Formats for which some applications need more support than the runtime requires.
bool HasExtraSupport(Format format) {
    switch (format) {
        case Format::R10G10B10A2_UNORM:
        case Format::R10G10B10A2_UINT:
        case Format::R11G11B10_FLOAT:
        case Format::B5G6R5_UNORM:
        case Format::B5G5R5A1_UNORM:
        case Format::B4G4R4A4_UNORM:
            return true;
        default:
            return false;
    }
}

}  // namespace

void CheckFormatSupport(Device& device, Format format, u32* support) {
    constexpr u32 ExtraSupport = 0x20200;
    Require(support);
    RequireFormat(format);
    *support = GetFormatSupportFlags(format);
    if (device.adapter.profile.ExtraFormatSupport() && HasExtraSupport(format)) *support |= ExtraSupport;
}

void CheckMultisampleQualityLevels(Device&, Format format, u32 sampleCount, u32 flags, u32* levels) {
    constexpr u32 MaxSamples = 32;
    Require(levels);
    RequireFormat(format);
    if (sampleCount > MaxSamples) throw Exception(E_INVALIDARG);

    const bool isTiled = base::Bit(flags, 0);
    const bool isWide = format <= Format::R32G32B32A32_SINT;
    const bool fitsTiles = sampleCount == 1 || (sampleCount == 4 && !isWide);
    *levels = (!isTiled || fitsTiles) && IsMultisampleCountSupported(format, sampleCount);
}

void GetMipPacking(Device&, const Resource& resource, u32* packedMips, u32* tiles) {
    const siblings::SkmResourceInfo& layout = resource.Layout();
    Require(packedMips);
    Require(tiles);
    if (resource.IsBuffer()) {
        *packedMips = 2;
        *tiles = static_cast<u32>(siblings::GetAllocationSize(layout) / ddi::TileBytes);
    } else {
        layout.operations->GetMipPacking(&layout, packedMips, tiles);
    }
}

}  // namespace BRIVO
