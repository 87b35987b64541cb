#include "resources/layout_request.h"

#include <algorithm>

#include "base/table.h"
#include "core/adapter.h"
#include "core/device.h"
#include "gpu/surface_formats.h"

namespace BRIVO {

namespace {

using ddi::Format;
using ddi::ResourceDimension;
using ddi::ResourceFlags;
using ddi::TextureLayout;
using siblings::SkmFlags0;
using siblings::SkmFlags1;
using siblings::SkmFlags2;
using siblings::SkmFlags3;
using siblings::SkmFormatCode;
using siblings::SkmLayoutDescription;
using siblings::SkmResourceType;
using siblings::SkmSamplePattern;
using siblings::SkmTiling;

// The module's types, by dimension
constexpr u32 Types[] = {SkmResourceType::Buffer,    SkmResourceType::Buffer,    SkmResourceType::Texture1D,
                         SkmResourceType::Texture2D, SkmResourceType::Texture3D, SkmResourceType::None};

constexpr u32 VideoSurface = 0x3000F;

// These never get lossless compression, whatever the GPU's code for them would allow.
bool IsLosslessCompressionExcludedFormat(Format format) {
    using enum Format;
    static constexpr Format Excluded[] = {D32_FLOAT_S8X24_UINT,
                                          R16G16_FLOAT,
                                          D32_FLOAT,
                                          D24_UNORM_S8_UINT,
                                          D16_UNORM,
                                          Y410,
                                          Y416,
                                          YUY2,
                                          Y210,
                                          Y216};
    static constexpr Format Typeless[] = {
        R32G32B32A32_TYPELESS, R32G32B32_TYPELESS, R16G16B16A16_TYPELESS, R32G32_TYPELESS,
        R10G10B10A2_TYPELESS,  R8G8B8A8_TYPELESS,  R16G16_TYPELESS,       R32_TYPELESS,
        R8G8_TYPELESS,         R16_TYPELESS,       R8_TYPELESS,           BC1_TYPELESS,
        BC2_TYPELESS,          BC3_TYPELESS,       BC4_TYPELESS,          BC5_TYPELESS,
        B8G8R8A8_TYPELESS,     B8G8R8X8_TYPELESS,  BC6H_TYPELESS,         BC7_TYPELESS};
    return base::Contains(Excluded, format) || base::Contains(Typeless, format);
}

constexpr Format NeverFastCleared[] = {Format::Y410, Format::Y416, Format::YUY2, Format::Y210, Format::Y216};

// Some GPUs cannot fast-clear textures with lossless compression.
void ClearOutFlagIfLayoutRestricted(const HardwareSwitches& switches, bool lossless, bool& fastClear) {
    if (lossless && switches.noFastClearWithLossless) fastClear = false;
}

// 32-bit depth is laid out without its stencil.
u32 LayoutCodeOf(Format format) {
    const bool isDepthOfPair =
        format >= Format::R32G8X24_TYPELESS && format <= Format::R32_FLOAT_X8X24_TYPELESS;
    return isDepthOfPair ? SkmFormatCode::Bits32 : static_cast<u32>(SurfaceFormatOf(format).layoutCode);
}

LayoutRequest RequestLinear(u32 type, u32 format, u64 width, u32 height) {
    LayoutRequest request;
    request.main = {.resourceType = type,
                    .format = format,
                    .flags0 = SkmFlags0::OfResource,
                    .flags1 = SkmFlags1::OfResource,
                    .flags2 = SkmFlags2::MainSurface | SkmFlags2::Linear,
                    .flags3 = SkmFlags3::ResidentOnRequest,
                    .samplePattern = SkmSamplePattern::Standard,
                    .width = width,
                    .height = height,
                    .depth = 1,
                    .byte132 = 1};
    return request;
}

u32 TilingOf(u32 layout) {
    if (layout == TextureLayout::TiledX) return SkmTiling::X;
    if (layout == TextureLayout::Undefined64K || layout == TextureLayout::Standard64K ||
        (layout >= TextureLayout::Tiles2DOf8Bits && layout <= TextureLayout::LastOfMode2)) {
        return SkmTiling::Y | SkmTiling::Tiles64KMode2;
    }
    const bool isMode1 = layout > TextureLayout::LastOfMode2 && layout <= TextureLayout::LastOfMode1;
    return isMode1 ? SkmTiling::Y | SkmTiling::Tiles64KMode1 : 0;
}

class Builder {
  public:
    Builder(const Device& device, const ddi::ResourceDescription& description, const LayoutOptions& options,
            LayoutRequest& request)
        : device_(device),
          profile_(device.adapter.profile),
          description_(description),
          options_(options),
          format_(SurfaceFormatOf(description.format)),
          request_(request) {}

    void Build() {
        request_.textureLayout = description_.layout;
        DescribeMain();
        DescribePlanes();
        RoundSurfaceFieldTo32(device_.switches, request_.main);
        if (!Has(ResourceFlags::CrossAdapter)) DescribeAuxiliaries();
    }

  private:
    bool Has(u32 flags) const { return (description_.flags & flags) != 0; }
    bool IsDepthStencil() const { return Has(ResourceFlags::DepthStencil); }
    bool IsStandardSwizzle() const { return description_.layout == TextureLayout::Standard64K; }
    bool IsTexture2D() const { return description_.dimension == ResourceDimension::Texture2D; }
    bool IsMultisampled() const { return IsTexture2D() && description_.sampleCount > 1; }
    bool IsPlaced() const { return options_.isPlaced || description_.placementBuffer != nullptr; }
    bool AllowsCompression() const { return options_.allowsAuxiliaries && options_.allowsCompression; }

    u32 LayoutFormat() const;
    void ChooseTiling();
    void DescribeMain();
    void DescribePlanes();

    bool HasHierarchicalDepth() const;
    bool HasMultisampleControl() const;
    bool CanBeCompressed() const;
    bool HasFastClear() const;
    bool HasLosslessCompression() const;

    SkmLayoutDescription LikeMain(u32 type, u32 format, u32 flags0, MemoryUsage usage) const;
    SkmLayoutDescription DescribeCompression() const;
    void Add(u32 surface, u32 mask, const SkmLayoutDescription& description);
    void AddInsideMain(u32 surface, u32 mask, u32 flags0);
    void DescribeAuxiliaries();
    void DescribeSingleSampledCompression();

    const Device& device_;
    const ApplicationProfile& profile_;
    const ddi::ResourceDescription& description_;
    const LayoutOptions& options_;
    const SurfaceFormat& format_;
    LayoutRequest& request_;
};

u32 Builder::LayoutFormat() const {
    if (description_.format == Format::Unknown && description_.dimension == ResourceDimension::Buffer)
        return SkmFormatCode::Bits8;
    // In the standard swizzle each plane is a surface of its own.
    if (IsStandardSwizzle() && format_.planes != 0)
        return format_.bits == 8 ? SkmFormatCode::Bits8 : SkmFormatCode::Bits16;
    return LayoutCodeOf(description_.format);
}

void Builder::ChooseTiling() {
    SkmLayoutDescription& main = request_.main;
    const u32 layout = description_.layout;
    main.flags3 = TilingOf(layout);
    if (IsStandardSwizzle()) main.flags2 |= SkmFlags2::StandardSwizzle;
    if (main.flags3 != 0 || layout == TextureLayout::TiledY) return;

    const bool isNarrow = description_.dimension <= ResourceDimension::Texture1D;
    const bool forDisplay = options_.isPresentable && !options_.isKept;
    if (layout == TextureLayout::RowMajor || format_.bits == 96) {
        main.flags2 |= SkmFlags2::Linear;
    } else if (!IsDepthStencil() && forDisplay) {
        main.flags3 = SkmTiling::X;
    } else if (!IsDepthStencil() && isNarrow) {
        main.flags2 |= SkmFlags2::Linear;
    }
}

void Builder::DescribeMain() {
    const auto dimension = static_cast<u32>(description_.dimension);
    if (dimension >= std::size(Types)) throw Exception(E_INVALIDARG);
    const bool isVolume = description_.dimension == ResourceDimension::Texture3D;
    const u32 sizeUnit = Has(ResourceFlags::VideoEncodeReference) ? 64 : 1;

    SkmLayoutDescription& main = request_.main;
    main.resourceType = IsDepthStencil() ? SkmResourceType::Texture2D : Types[dimension];
    main.format = LayoutFormat();
    main.samplePattern = description_.sampleQuality == ddi::SampleDescription::CenterPattern
                             ? SkmSamplePattern::Centered
                             : SkmSamplePattern::Standard;
    main.sampleCount = description_.sampleCount;
    main.video = Has(ResourceFlags::ContentProtection) ? VideoSurface : options_.protection;
    main.width = base::AlignUp(description_.width & ~ddi::ResourceDescription::ExtensionHeapWidth, sizeUnit);
    main.height = base::AlignUp(description_.height, sizeUnit);
    main.depth = isVolume ? description_.depthOrArraySize : 1;
    main.highestMip = std::max<u32>(description_.mipCount, 1) - 1;
    main.arraySize = isVolume ? 1 : description_.depthOrArraySize;
    main.legacyFormat = format_.legacyCode;
    main.byte132 = 1;
    ChooseTiling();

    main.flags0 |= SkmFlags0::OfResource;
    if (description_.dimension == ResourceDimension::Buffer) main.flags0 |= SkmFlags0::AnyUse;
    if (IsDepthStencil()) main.flags0 |= SkmFlags0::Depth;
    main.flags1 |= SkmFlags1::OfResource;
    if (options_.isReserved) main.flags1 |= SkmFlags1::MappedByModule;
    main.flags2 |= SkmFlags2::MainSurface;
    if (!options_.isReserved) main.flags2 |= SkmFlags2::CpuCacheable;
    main.flags3 |= SkmFlags3::ResidentOnRequest;
    if (Has(ResourceFlags::CrossAdapter)) {
        main.usage = static_cast<u32>(MemoryUsage::UnorderedAccessResource);
        constexpr u32 ForOtherAdapters = 0x801;
        main.flags3 |= ForOtherAdapters;
        if ((main.flags3 & SkmTiling::Tiles64KMode2) != 0) main.flags0 |= SkmFlags0::AnyUse;
    }
    if (options_.isPresentable) {
        main.flags0 |= SkmFlags0::Scanout | SkmFlags0::Presentable;
        main.presentRate = 60;
        main.presentRateDivisor = 1;
    }
    if (!options_.isKept) main.flags3 |= SkmFlags3::SizeOnly;
    if (!options_.isKept || IsPlaced()) main.flags3 |= SkmFlags3::Placed;
    if (!options_.isKept || options_.isReserved || options_.isPresentable || options_.isProtected ||
        options_.allowsAuxiliaries) {
        main.flags2 |= SkmFlags2::NotCpuVisible;
        main.word88 = 0x80;
    }
}

void Builder::DescribePlanes() {
    if (!IsStandardSwizzle() || format_.planes < 2) return;
    SkmLayoutDescription plane = LikeMain(request_.main.resourceType,
                                          format_.bits == 8 ? SkmFormatCode::Bits16 : SkmFormatCode::Bits32,
                                          SkmFlags0::OfResource, MemoryUsage::Unspecified);
    plane.flags1 = SkmFlags1::OfResource;
    plane.flags2 = SkmFlags2::StandardSwizzle | SkmFlags2::CpuCacheable;
    plane.width /= 2;
    plane.height /= 2;
    plane.legacyFormat = request_.main.legacyFormat;
    request_.planeCount = format_.planes - 1u;
    request_.plane = plane;
}

// --- Which auxiliary surfaces there are ---

bool Builder::HasHierarchicalDepth() const {
    return IsDepthStencil() && options_.allowsAuxiliaries &&
           !(profile_.DepthFormatSwitch && base::Contains(profile_.DepthFormats, description_.format));
}

bool Builder::HasMultisampleControl() const {
    return IsMultisampled() && !IsDepthStencil() && AllowsCompression() &&
           (!options_.isReserved || description_.sampleCount == 4);
}

bool Builder::CanBeCompressed() const {
    const bool isOnScreen = options_.isPresentable && options_.isKept;
    return AllowsCompression() && !options_.isReserved && !isOnScreen && IsTexture2D() &&
           description_.sampleCount == 1 && !Has(ResourceFlags::SimultaneousAccess) &&
           (request_.main.flags3 & SkmTiling::X) == 0 && (request_.main.flags2 & SkmFlags2::Linear) == 0 &&
           request_.main.video == 0;
}

bool Builder::HasFastClear() const {
    const bool isExcludedArray = profile_.ArrayLayoutSwitch && description_.depthOrArraySize > 1 &&
                                 Has(ResourceFlags::UnorderedAccess);
    return CanBeCompressed() && !options_.isPresentable && Has(ResourceFlags::RenderTarget) &&
           !isExcludedArray && (format_.bits == 32 || format_.bits == 64 || format_.bits == 128) &&
           !base::Contains(NeverFastCleared, description_.format);
}

bool Builder::HasLosslessCompression() const {
    constexpr u32 MaxSubresources = 1024;
    const u32 subresources = (request_.main.highestMip + 1) * description_.depthOrArraySize;
    const bool isShared = device_.version.HasUnorderedAccessFlag() && Has(ResourceFlags::UnorderedAccess);
    return CanBeCompressed() && !IsDepthStencil() &&
           Has(ResourceFlags::RenderTarget | ResourceFlags::ShaderResource) && !isShared &&
           SuitsLosslessCompression(description_.format) &&
           (description_.layout == TextureLayout::Unknown || description_.layout == TextureLayout::TiledY) &&
           !(IsPlaced() && profile_.ResourceLayoutSwitch) && description_.width >= 16 &&
           description_.height >= 16 && subresources <= MaxSubresources;
}

// --- Descriptions of the auxiliary surfaces ---

SkmLayoutDescription Builder::LikeMain(u32 type, u32 format, u32 flags0, MemoryUsage usage) const {
    const SkmLayoutDescription& main = request_.main;
    return {.resourceType = type,
            .format = format,
            .flags0 = flags0,
            .samplePattern = main.samplePattern,
            .sampleCount = main.sampleCount,
            .usage = static_cast<u32>(usage),
            .width = main.width,
            .height = main.height,
            .depth = main.depth,
            .highestMip = main.highestMip,
            .arraySize = main.arraySize,
            .byte132 = 1};
}

SkmLayoutDescription Builder::DescribeCompression() const {
    const u32 format = format_.bits == 32    ? SkmFormatCode::Bits32
                       : format_.bits == 64  ? SkmFormatCode::Bits64
                       : format_.bits == 128 ? SkmFormatCode::Bits128
                                             : SkmFormatCode::Bits8;
    const MemoryUsage usage =
        options_.isReserved ? MemoryUsage::ReservedCompression : MemoryUsage::Compression;
    return LikeMain(request_.main.resourceType, format, SkmFlags0::Compression, usage);
}

void Builder::Add(u32 surface, u32 mask, const SkmLayoutDescription& description) {
    request_.auxMask |= mask;
    request_.auxiliaries[surface] = {.description = description, .isPresent = true};
}

void Builder::AddInsideMain(u32 surface, u32 mask, u32 flags0) {
    request_.auxMask |= mask | AuxMask::InsideMain;
    request_.main.flags0 |= flags0;
    request_.main.flags1 |= SkmFlags1::AuxInside;
    request_.auxiliaries[surface].isPresent = true;
    request_.auxiliaries[surface].isInsideMain = true;
}

void Builder::DescribeAuxiliaries() {
    if (format_.HasStencil()) {
        SkmLayoutDescription stencil = LikeMain(SkmResourceType::Texture2D, SkmFormatCode::Bits8,
                                                SkmFlags0::SeparateStencil, MemoryUsage::StencilBuffer);
        stencil.flags2 = SkmFlags2::NotCpuVisible;
        stencil.flags3 = SkmTiling::Stencil;
        Add(AuxSurface::Stencil, AuxMask::Stencil, stencil);
    }
    const u32 mapped = options_.isReserved ? SkmFlags1::MappedByModule : 0;
    if (HasHierarchicalDepth()) {
        SkmLayoutDescription depth = LikeMain(
            SkmResourceType::Texture2D, SkmFormatCode::Bits8, SkmFlags0::HierarchicalDepth | SkmFlags0::Depth,
            options_.isReserved ? MemoryUsage::ReservedHierarchicalDepth : MemoryUsage::HierarchicalDepth);
        depth.flags1 = mapped;
        depth.flags2 = SkmFlags2::NotCpuVisible;
        Add(AuxSurface::HierarchicalDepth, AuxMask::HierarchicalDepth, depth);
    }
    if (HasMultisampleControl()) {
        SkmLayoutDescription control = DescribeCompression();
        control.flags1 = mapped;
        Add(AuxSurface::Compression, AuxMask::MultisampleControl, control);
    } else {
        DescribeSingleSampledCompression();
    }
}

void Builder::DescribeSingleSampledCompression() {
    bool lossless = HasLosslessCompression();
    bool fastClear = HasFastClear();
    ClearOutFlagIfLayoutRestricted(device_.switches, lossless, fastClear);
    // Applied after ClearOutFlagIfLayoutRestricted, so that a resource does not get a fast clear in place of
    // its lossless compression: the clear color takes more memory than the runtime has been told.
    lossless = lossless && options_.allowsLosslessCompression;
    const u32 mask = (fastClear ? AuxMask::FastClear : 0) | (lossless ? AuxMask::Lossless : 0);
    if (mask == 0) return;
    if (!IsStandardSwizzle()) {
        AddInsideMain(AuxSurface::Compression, mask, SkmFlags0::Compression);
        if (fastClear)
            AddInsideMain(AuxSurface::ClearColor, AuxMask::ClearColor, SkmFlags0::ClearColorInside);
        return;
    }
    Add(AuxSurface::Compression, mask, DescribeCompression());
    if (fastClear) {
        Add(AuxSurface::ClearColor, AuxMask::ClearColor,
            {.resourceType = SkmResourceType::Buffer,
             .format = SkmFormatCode::Bits8,
             .flags0 = SkmFlags0::OfResource,
             .flags1 = SkmFlags1::OfResource,
             .flags2 = SkmFlags2::NotCpuVisible | SkmFlags2::Linear | SkmFlags2::CpuCacheable,
             .sampleCount = 1,
             .width = 32,
             .height = 1,
             .depth = 1,
             .arraySize = 1,
             .byte132 = 1});
    }
}

}  // namespace

bool SuitsLosslessCompression(Format format) {
    return !IsLosslessCompressionExcludedFormat(format) &&
           GetSurfaceFormatProperties(GetHardwareSurfaceFormat(format)) == LosslessCompressionProperty;
}

LayoutRequest RequestLayout(const Device& device, const ddi::ResourceDescription& description,
                            const LayoutOptions& options) {
    LayoutRequest request;
    Builder(device, description, options, request).Build();
    return request;
}

LayoutRequest RequestLinearImage(Format format, u32 width, u32 height) {
    LayoutRequest request = RequestLinear(SkmResourceType::Texture2D, LayoutCodeOf(format), width, height);
    request.main.legacyFormat = SurfaceFormatOf(format).legacyCode;
    return request;
}

LayoutRequest RequestLinearBytes(u64 width, u32 height) {
    LayoutRequest request = RequestLinear(SkmResourceType::Buffer, SkmFormatCode::Bits8, width, height);
    request.main.flags0 |= SkmFlags0::AnyUse;
    return request;
}

void RoundSurfaceFieldTo32(const HardwareSwitches& switches, SkmLayoutDescription& description) {
    constexpr u32 RowsOfTile = 32;
    if (switches.roundsTiledHeights && description.flags3 >= SkmTiling::Y &&
        (description.flags0 & SkmFlags0::RoundsHeightTo32) != 0) {
        description.height = base::AlignUp(description.height, RowsOfTile);
    }
}

}  // namespace BRIVO
