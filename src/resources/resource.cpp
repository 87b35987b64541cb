#include "resources/resource.h"

#include <algorithm>
#include <cstring>

#include "core/adapter.h"
#include "core/device.h"
#include "gpu/surface_formats.h"
#include "resources/heap.h"
#include "resources/view_state.h"

namespace BRIVO {

namespace {

using ddi::ResourceDimension;
using ddi::ResourceFlags;
using ddi::TextureLayout;

ResourceShape ShapeOf(const ddi::ResourceDescription& description) {
    return {.width = description.width,
            .height = description.height,
            .depthOrArraySize = description.depthOrArraySize,
            .mipCount = description.mipCount,
            .dimension = description.dimension,
            .format = description.format,
            .sampleCount = description.sampleCount,
            .sampleQuality = description.sampleQuality,
            .layout = description.layout,
            .flags = description.flags};
}

// The first format with this layout code. Unknown shares its code with a real format, and is skipped.
ddi::Format FormatOfLayout(u32 layoutCode) {
    for (u32 number = 1; number < SurfaceFormatCount; ++number) {
        const ddi::Format format{number};
        if (static_cast<u32>(SurfaceFormatOf(format).layoutCode) == layoutCode) return format;
    }
    return ddi::Format::Unknown;
}

ResourceDimension DimensionOfLayout(u32 resourceType) {
    using Type = siblings::SkmResourceType;
    switch (resourceType) {
        case Type::Texture1D:
            return ResourceDimension::Texture1D;
        case Type::Texture2D:
        case Type::TextureCube:
        case Type::OtherTexture2D:
            return ResourceDimension::Texture2D;
        case Type::Texture3D:
            return ResourceDimension::Texture3D;
        default:
            return ResourceDimension::Buffer;
    }
}

ResourceShape ShapeOf(const siblings::SkmResourceInfo& layout) {
    const ResourceDimension dimension = DimensionOfLayout(layout.resourceType);
    return {.width = layout.width,
            .height = layout.height,
            .depthOrArraySize =
                static_cast<u16>(dimension == ResourceDimension::Texture3D ? layout.depth : layout.arraySize),
            .mipCount = static_cast<u16>(layout.highestMip + 1),
            .dimension = dimension,
            .format = FormatOfLayout(layout.format),
            .sampleCount = std::max(layout.sampleCount, 1u),
            .sampleQuality = layout.samplePattern == siblings::SkmSamplePattern::Centered
                                 ? ddi::SampleDescription::CenterPattern
                                 : ddi::SampleDescription::StandardPattern};
}

LayoutOptions OptionsOfLayout(const Device& device, const Resource::Options& options) {
    return {.isKept = true,
            .isReserved = options.isReserved,
            .isPresentable = options.isPresentable,
            .allowsAuxiliaries = !options.isCpuVisible,
            .allowsLosslessCompression = !options.hasIncompatibleViews,
            .isProtected = options.protectedSession != 0,
            .protection = device.adapter.video.NumberOf(options.protectedSession)};
}

// Without a clear value, a depth buffer is expected to be cleared to a depth of 1.
ddi::ClearValue ChooseClearValue(const Device& device, const ddi::ResourceDescription& description,
                                 const ddi::ClearValue* given) {
    if (given == nullptr) {
        const bool isDepth = (description.flags & ResourceFlags::DepthStencil) != 0;
        return isDepth ? ddi::ClearValue{description.format, {1.0f}} : ddi::ClearValue{};
    }
    const bool isDropped = device.switches.dropsMultisampledClearValues && description.sampleCount > 1;
    return isDropped ? ddi::ClearValue{} : *given;
}

}  // namespace

Resource::Resource(Device& device, const ddi::ResourceDescription& description, const Options& options)
    : isCpuVisible_(options.isCpuVisible),
      hasStencilFormat_(SurfaceFormatOf(description.format).HasStencil()),
      shape_(ShapeOf(description)),
      device_(device),
      handle_(options.handle),
      protectedSession_(options.protectedSession),
      clearValue_(ChooseClearValue(device, description, options.clearValue)),
      question_(options.question != nullptr ? std::optional(*options.question) : std::nullopt) {
    ComputeLayout(description, OptionsOfLayout(device, options));
    if (options.isReserved) ReserveAddresses();
    if (description.placementBuffer != nullptr) {
        placedIn_ = &ObjectFromHandle<Resource>(description.placementBuffer);
        placementOffset_ = description.placementOffset;
        heap_ = placedIn_->heap_;
        Place(placedIn_->GpuAddress(), placedIn_->Allocation(), placementOffset_);
    }
}

Resource::Resource(Device& device, const ddi::OpenedAllocation& opened, HandleRecord* handle,
                   u64 protectedSession)
    : device_(device), handle_(handle), protectedSession_(protectedSession), allocation_(opened.allocation) {
    AttachOpenedLayout(Require(opened.privateData));
    shape_ = ShapeOf(Layout());
    hasStencilFormat_ = SurfaceFormatOf(shape_.format).HasStencil();
}

Resource::~Resource() {
    ReleaseAllocations();
    passes_.DestroyResourceObjects();
}

ddi::ResourceAllocationInfo Resource::AllocationInfo() const {
    return question_ ? ReportAllocation(device_, *question_) : DescribeOpened(Layout());
}

// --- Layouts ---

void Resource::AttachOpenedLayout(const void* privateData) {
    siblings::SkmClient& client = device_.memory.Layouts();
    siblings::OwnedLayout& layout = layouts_[MainSurface];
    layout.reset(CallOutside([&] { return client.operations->OpenLayout(&client, privateData, &device_); }));
    if (!layout) throw Exception(E_OUTOFMEMORY);
    size_ = siblings::GetAllocationSize(*layout);
    surfaces_[MainSurface] = {.layout = layout.get(), .size = size_};
    isCpuVisible_ = (layout->flags2 & siblings::SkmFlags2::NotCpuVisible) == 0;
}

void Resource::ComputeLayout(const ddi::ResourceDescription& description, const LayoutOptions& options) {
    const LayoutRequest request = RequestLayout(device_, description, options);
    ResourceLayouts layouts = LayOut(device_.memory.Layouts(), request);
    if (!layouts.main) throw Exception(E_OUTOFMEMORY);
    auxMask_ = request.auxMask;
    extraPlaneCount_ = static_cast<u8>(request.planeCount);
    size_ = layouts.info.size;
    const auto keep = [this](u32 surface, siblings::OwnedLayout& layout, u64 offset) {
        if (!layout) return;
        const u64 size = siblings::GetAllocationSize(*layout);
        surfaces_[surface] = {.layout = layout.get(), .offset = offset, .size = size};
        size_ = std::max(size_, offset + size);
        layouts_[surface] = std::move(layout);
    };
    keep(MainSurface, layouts.main, 0);
    for (u32 plane = 0; plane < layouts.planes.size(); ++plane) {
        keep(FirstExtraPlane + plane, layouts.planes[plane], 0);
    }
    for (u32 surface = 0; surface < AuxSurface::Count; ++surface) {
        keep(FirstAuxiliary + surface, layouts.auxiliaries[surface], layouts.auxOffsets[surface]);
    }
    if (!HasAuxiliary(AuxMask::InsideMain)) return;
    KeepInside(AuxSurface::Compression, AuxInside::Compression);
    if (HasAuxiliary(AuxMask::ClearColor)) KeepInside(AuxSurface::ClearColor, AuxInside::ClearColor);
}

void Resource::KeepInside(u32 surface, AuxInside which) {
    AuxiliaryOf(surface) = {.layout = &Layout(),
                            .offset = GetAuxSurfaceOffset(Layout(), which),
                            .size = GetAuxSurfaceSize(Layout(), which)};
}

// --- Placement ---

// Reserves addresses for the surfaces to which queues map tiles.
void Resource::ReserveAddresses() {
    reservedSurfaces_[0].emplace(device_, Layout());
    gpuAddress_ = Layout().mappedAddress;
    for (const u32 surface : {AuxSurface::HierarchicalDepth, AuxSurface::Compression}) {
        if (!Auxiliary(surface)) continue;
        reservedSurfaces_[1].emplace(device_, *Auxiliary(surface).layout);
        AuxiliaryOf(surface).gpuAddress = Auxiliary(surface).layout->mappedAddress;
    }
    // Queues cannot map tiles to a separate stencil surface, so a reserved resource has none. Opened
    // resources have none either.
    auxMask_ &= ~AuxMask::Stencil;
    ReleaseAllocation(AuxSurface::Stencil);
    DescribeViews();
}

void Resource::PlaceIn(const Heap& heap) {
    heap_ = &heap;
    allocation_ = heap.Allocation();
    Place(heap.GpuAddress(), allocation_, 0);
}

void Resource::PlaceIn(std::shared_ptr<ExtensionHeap> heap) {
    extension_ = std::move(heap);
    Place(reinterpret_cast<u64>(extension_->Pages()->Data()), 0, 0);
}

void Resource::Place(u64 address, u32 allocation, u64 offset) {
    gpuAddress_ = address + offset;
    for (u32 surface = 0; surface < AuxSurface::Count; ++surface) {
        if (Auxiliary(surface)) AuxiliaryOf(surface).gpuAddress = gpuAddress_ + Auxiliary(surface).offset;
    }
    if (shape_.layout == TextureLayout::Standard64K && !IsBuffer()) {
        PlaceSwizzled(address, allocation, offset);
    }
    if (allocation_ == 0) DropUnsupportedCompression();
    for (u32 surface = 0; auxMask_ != 0 && surface < AuxSurface::Count; ++surface) {
        if (Auxiliary(surface)) ClearMemoryRange(Auxiliary(surface).offset, Auxiliary(surface).size);
    }
    auxStateAddress_ = Auxiliary(AuxSurface::ClearColor).gpuAddress;
    DescribeViews();
}

// Gives the main surface and each plane an address range of its own. Auxiliary surfaces stay where the heap
// is mapped.
void Resource::PlaceSwizzled(u64 address, u32 allocation, u64 offset) {
    for (u32 surface = MainSurface; surface <= extraPlaneCount_; ++surface) {
        surfaces_[surface].gpuAddress = ReserveVirtualRange(surface, address, allocation, offset);
        offset += GetStandardSwizzleSize(*surfaces_[surface].layout);
    }
    gpuAddress_ = surfaces_[MainSurface].gpuAddress;
}

u64 Resource::ReserveVirtualRange(u32 surface, u64 address, u32 allocation, u64 offset) {
    const siblings::SkmResourceInfo& layout = *surfaces_[surface].layout;
    SwizzledRange& range = ranges_[surface].emplace(device_, layout);
    range.Map(layout, allocation, offset, address);
    return range.Address();
}

// A resource without an allocation of its own keeps its compression only as far as the hardware switches and
// the application's profile allow.
void Resource::DropUnsupportedCompression() {
    if (!device_.switches.compressesPlacedResources) {
        auxMask_ &= ~(AuxMask::Compressed | AuxMask::ClearColor);
    } else if (device_.adapter.profile.ResourceLayoutSwitch) {
        auxMask_ &= ~(AuxMask::MultisampleControl | AuxMask::Lossless);
    }
    if (HasAuxiliary(AuxMask::Compressed)) return;
    auxMask_ &= ~AuxMask::InsideMain;
    for (const u32 surface : {AuxSurface::Compression, AuxSurface::ClearColor}) ReleaseAllocation(surface);
}

void Resource::ReleaseAllocation(u32 surface) {
    AuxiliaryOf(surface) = {};
    layouts_[FirstAuxiliary + surface].reset();
}

// Clears a range of the resource's own allocation if the processor can access it: such memory may have any
// content. Other allocations are cleared already.
void Resource::ClearMemoryRange(u64 offset, u64 size) const {
    if (!device_.switches.heapsAlwaysCpuVisible || allocation_ == 0) return;
    void* memory = nullptr;
    if (Failed(device_.memory.Lock(allocation_, &memory))) return;
    std::memset(static_cast<u8*>(memory) + offset, 0, size);
    device_.memory.Unlock(allocation_);
}

bool Resource::MapForScreen(siblings::SkmMapRequest& request) {
    using Type = siblings::SkmResourceType;
    const u32 type = Layout().resourceType;
    const bool isForScreen = (Layout().flags0 & siblings::SkmFlags0::OnScreen) != 0 ||
                             type == Type::ScreenImage || type == Type::OtherScreenImage;
    if (!isForScreen) return false;
    screenMapping_.emplace(device_, request, &Layout(), Stencil().layout);
    return true;
}

// --- Views ---

void Resource::DescribeViews() {
    if (IsBuffer())
        return viewState_.Set(SurfaceStateDescriptor::TiledResourceMode, GetTileWalkCode(Layout()));
    const SurfaceFormat& format = SurfaceFormatOf(shape_.format);
    const HardwareSwitches& gpu = device_.switches;
    const bool hasPlainViews = auxMask_ == 0 && Layout().sampleCount <= 1 && format.planes == 0 &&
                               !format.Is(SurfaceFormat::Packed) && !format.HasStencil() &&
                               !gpu.textureCacheBypass && !gpu.selectsMissingChannels;
    // Of a compressed texture, only views in block formats are plain. These have higher numbers than the
    // formats that can show blocks as texels.
    if (hasPlainViews)
        firstPlainFormat_ =
            format.Is(SurfaceFormat::Compressed) ? ddi::Format::BC1_TYPELESS : ddi::Format::Unknown;
    const u32 cacheControl = CacheControl(MemoryUsage::Texture);
    viewState_ = EncodeViewSurfaceStateLayout(Layout(), gpuAddress_, cacheControl);
    if (Stencil())
        stencilViewState_ =
            EncodeViewSurfaceStateLayout(*Stencil().layout, Stencil().gpuAddress, cacheControl);
    const ResourceAllocation& attached = HierarchicalDepth() ? HierarchicalDepth() : Compression();
    if (attached) auxiliaryPitches_ = DescribeAuxiliaryPitches(*attached.layout);
}

ddi::Format Resource::FastClearFormat() const {
    using ddi::Format;
    if (!HasAuxiliary(AuxMask::FastClear)) return Format::Unknown;
    const Format format = clearValue_.format != Format::Unknown ? clearValue_.format : shape_.format;
    const bool isTypeless = (SurfaceFormatOf(format).uses & SurfaceFormat::View) == 0;
    return isTypeless ? Format::Unknown : format;
}

u32 Resource::CacheControl(MemoryUsage usage) const {
    constexpr u32 DisplayedTarget = ResourceFlags::RenderTarget | ResourceFlags::ShaderResource;
    const bool isShared = (shape_.flags & DisplayedTarget) == DisplayedTarget;
    if (isShared && (usage == MemoryUsage::Texture || usage == MemoryUsage::RenderTarget))
        usage = MemoryUsage::SharedRenderTarget;
    // The display bypasses the caches when it reads images. It never reads a depth buffer.
    const bool isDepth = usage == MemoryUsage::DepthBuffer || usage == MemoryUsage::StencilBuffer ||
                         usage == MemoryUsage::HierarchicalDepth;
    constexpr u32 Displayed = siblings::SkmFlags0::Presentable | siblings::SkmFlags0::Scanout;
    const bool isDisplayed =
        (Layout().flags0 & Displayed) != 0 || (Layout().flags3 & siblings::SkmTiling::X) != 0;
    if (isDisplayed && !isDepth) usage = MemoryUsage::UncachedSurface;
    return device_.adapter.layoutModule.Caches().Of(usage, protectedSession_ != 0);
}

void Resource::AttachAuxiliary(SurfaceStateDescriptor& view, u32 mode) const {
    view.dwords[SurfaceStateDescriptor::AuxMode.dword] = auxiliaryPitches_ | mode;
    view.Set(SurfaceStateDescriptor::AuxAddress,
             (HierarchicalDepth() ? HierarchicalDepth() : Compression()).gpuAddress);
}

// --- Passes ---

void Resource::CreatePasses(PassObjects wanted, const ddi::ResourceDescription& description) noexcept {
    passes_.CreateResourceObjects(wanted, device_.passObjects, handle_, description);
    if (passes_.antiAliasing == nullptr && passes_.sharpening == nullptr) return;
    const HRESULT result = Guard([this] { presented_ = std::make_shared<PresentedImage>(*this); });
    if (Failed(result)) passes_.DestroyResourceObjects();
}

// --- Release ---

HRESULT Resource::ReleaseAllocations() noexcept {
    if (presented_) presented_->Forget();
    HRESULT first = S_OK;
    const auto release = [&first](auto& mapping) {
        const HRESULT result = mapping ? mapping->Release() : S_OK;
        if (!Failed(first)) first = result;
    };
    for (auto& range : ranges_) release(range);
    for (auto& surface : reservedSurfaces_) release(surface);
    release(screenMapping_);
    const HRESULT ofPlaceholder = placeholder_.Release(device_.memory);
    return Failed(first) ? first : ofPlaceholder;
}

}  // namespace BRIVO
