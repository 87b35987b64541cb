#pragma once

#include <memory>
#include <optional>

#include "gpu/cache_control.h"
#include "gpu/memory.h"
#include "gpu/surface_state.h"
#include "passes/passes.h"
#include "resources/allocation_info.h"
#include "resources/extension_heap.h"
#include "resources/layout_queries.h"
#include "resources/presented_image.h"
#include "resources/resource_layouts.h"
#include "resources/resource_mappings.h"
#include "resources/tile_placeholder.h"

namespace BRIVO {

class Heap;

// One surface of a resource.
struct ResourceAllocation {
    siblings::SkmResourceInfo* layout = nullptr;  // the main surface's layout if this one lies inside it
    u64 gpuAddress = 0;
    u64 offset = 0;  // of an auxiliary surface, from the start of the main one
    u64 size = 0;

    explicit operator bool() const { return layout != nullptr; }
};

// The runtime's description of a resource, with the driver's changes.
struct ResourceShape {
    u64 width;
    u32 height;
    u16 depthOrArraySize;
    u16 mipCount;
    ddi::ResourceDimension dimension;
    ddi::Format format;
    u32 sampleCount;
    u32 sampleQuality;
    u32 layout;  // ddi::TextureLayout, as it was asked for
    u32 flags;   // ddi::ResourceFlags
};

// The object behind a resource handle. Its surfaces are laid out when it is made and get their addresses when
// it is placed in memory. Nothing but the tile placeholder changes after that, so reading needs no lock.
class Resource {
  public:
    struct Options {
        HandleRecord* handle = nullptr;
        u64 protectedSession = 0;
        bool isReserved = false;
        bool isPresentable = false;
        bool isCpuVisible = false;
        bool hasIncompatibleViews = false;  // in formats that its lossless compression does not suit
        const ddi::ClearValue* clearValue = nullptr;
        const AllocationQuestion* question = nullptr;  // for `AllocationInfo`; copied
    };

    // If the description names a buffer, the resource is placed there. Otherwise its heap places it, unless
    // it is reserved.
    Resource(Device& device, const ddi::ResourceDescription& description, const Options& options);
    // For a resource that another device shares. The layout comes with the allocation.
    Resource(Device& device, const ddi::OpenedAllocation& opened, HandleRecord* handle, u64 protectedSession);
    ~Resource();
    Resource(const Resource&) = delete;
    Resource& operator=(const Resource&) = delete;

    const ResourceShape& Shape() const { return shape_; }
    bool Has(u32 resourceFlags) const { return (shape_.flags & resourceFlags) != 0; }
    bool IsBuffer() const { return shape_.dimension == ddi::ResourceDimension::Buffer; }
    bool HasStencilFormat() const { return hasStencilFormat_; }  // whether or not it may be a depth buffer
    bool IsCpuVisible() const { return isCpuVisible_; }
    u64 ProtectedSession() const { return protectedSession_; }
    const ddi::ClearValue& ClearValue() const { return clearValue_; }

    // The main surface
    u64 GpuAddress() const { return gpuAddress_; }
    // The address of a range in a buffer. Throws E_INVALIDARG unless the buffer contains the whole range.
    u64 AddressOfBytes(u64 offset, u64 size) const {
        if (!IsBuffer() || offset > shape_.width || size > shape_.width - offset)
            throw Exception(E_INVALIDARG);
        return gpuAddress_ + offset;
    }
    siblings::SkmResourceInfo& Layout() const { return *surfaces_[MainSurface].layout; }
    u32 Allocation() const { return allocation_; }  // 0 if it has none of its own

    // The auxiliary surfaces, by bits of AuxMask and numbers of AuxSurface
    u32 Auxiliaries() const { return auxMask_; }
    bool HasAuxiliary(u32 mask) const { return (auxMask_ & mask) != 0; }
    const ResourceAllocation& Auxiliary(u32 surface) const { return surfaces_[FirstAuxiliary + surface]; }
    const ResourceAllocation& HierarchicalDepth() const { return Auxiliary(AuxSurface::HierarchicalDepth); }
    const ResourceAllocation& Stencil() const { return Auxiliary(AuxSurface::Stencil); }
    const ResourceAllocation& Compression() const { return Auxiliary(AuxSurface::Compression); }
    // The only format of views through which the texture can be fast-cleared: its one clear color is valid
    // for no other. Unknown if there is no such format.
    ddi::Format FastClearFormat() const;
    // The address of the texture's AuxStateRecord, or 0 if there is none.
    u64 AuxStateAddress() const { return auxStateAddress_; }

    // Planes in the standard swizzle, apart from the first one, which is the main surface.
    u32 ExtraPlaneCount() const { return extraPlaneCount_; }
    const ResourceAllocation& ExtraPlane(u32 index) const { return surfaces_[FirstExtraPlane + index]; }

    // The fields of a shader-resource view that depend only on the texture. A view adds its own: type,
    // format, channels, mips and slices. For a buffer, only the tiled-resource mode is set.
    const SurfaceStateDescriptor& ViewState() const { return viewState_; }
    const SurfaceStateDescriptor& StencilViewState() const { return stencilViewState_; }
    // Whether a view needs only `ViewState` and its own fields. False if the texture has auxiliary surfaces
    // or several samples, for example.
    bool HasPlainViews() const { return firstPlainFormat_ != NoPlainFormat; }
    // Whether views of this format need only `ViewState` and their own fields. False if they show the blocks
    // of a compressed texture as texels.
    bool HasPlainViews(ddi::Format format) const { return format >= firstPlainFormat_; }
    // Adds the hierarchical depth or the compression to a view; `mode` is a
    // SurfaceStateDescriptor::AuxiliaryMode.
    void AttachAuxiliary(SurfaceStateDescriptor& view, u32 mode) const;
    // The cache control of views that use the memory in this way.
    u32 CacheControl(MemoryUsage usage) const;

    // Computed at each call, always with the same result.
    ddi::ResourceAllocationInfo AllocationInfo() const;
    HandleRecord* Handle() const { return handle_; }
    const Heap* GetHeap() const { return heap_; }  // null for reserved resources, and with an `Extension`
    // Where the application writes its requests to the driver; null for ordinary resources.
    const ExtensionHeap* Extension() const { return extension_.get(); }
    // The buffer that spans the heap of a placed resource, and where in it the resource lies.
    const Resource* PlacedIn() const { return placedIn_; }
    u64 PlacementOffset() const { return placementOffset_; }

    // Creates the post-processing passes' objects for an image that is presented. Leaves out those that fail.
    void CreatePasses(PassObjects wanted, const ddi::ResourceDescription& description) noexcept;
    const ResourcePasses& Passes() const { return passes_; }
    const std::shared_ptr<PresentedImage>& Presented() const { return presented_; }  // null without passes

    // Whether the resource is reserved: it has addresses, and queues map its tiles to heaps.
    bool IsReserved() const { return reservedSurfaces_[0].has_value(); }
    TilePlaceholder& Placeholder() { return placeholder_; }

    // For the resource's heap: the size that the resource needs, and the functions that place it in memory.
    u64 Size() const { return size_; }
    void PlaceIn(const Heap& heap);
    void PlaceIn(std::shared_ptr<ExtensionHeap> heap);
    // Maps the resource if it is an image for the screen, and returns whether it is.
    bool MapForScreen(siblings::SkmMapRequest& request);

    // Releases addresses and memory before the object is destroyed. Returns the first failure, if any.
    HRESULT ReleaseAllocations() noexcept;

  private:
    enum : u32 {
        MainSurface,
        FirstExtraPlane,
        FirstAuxiliary = FirstExtraPlane + 2,
        SurfaceCount = FirstAuxiliary + AuxSurface::Count
    };

    static constexpr ddi::Format NoPlainFormat{~0u};

    ResourceAllocation& AuxiliaryOf(u32 surface) { return surfaces_[FirstAuxiliary + surface]; }
    void ComputeLayout(const ddi::ResourceDescription& description, const LayoutOptions& options);
    void AttachOpenedLayout(const void* privateData);
    void KeepInside(u32 surface, AuxInside which);
    void ReserveAddresses();
    void Place(u64 address, u32 allocation, u64 offset);
    void PlaceSwizzled(u64 address, u32 allocation, u64 offset);
    u64 ReserveVirtualRange(u32 surface, u64 address, u32 allocation, u64 offset);
    void DropUnsupportedCompression();
    void ReleaseAllocation(u32 surface);
    void ClearMemoryRange(u64 offset, u64 size) const;
    void DescribeViews();

    // The members that barriers and draws read lie together in the first 64 bytes.
    u64 gpuAddress_ = 0;
    u64 auxStateAddress_ = 0;
    u32 auxMask_ = 0;
    bool isCpuVisible_ = false;
    bool hasStencilFormat_ = false;
    u8 extraPlaneCount_ = 0;
    ddi::Format firstPlainFormat_ = NoPlainFormat;
    ResourceShape shape_{};

    SurfaceStateDescriptor viewState_;
    SurfaceStateDescriptor stencilViewState_;
    u32 auxiliaryPitches_ = 0;
    std::array<ResourceAllocation, SurfaceCount> surfaces_;
    u64 size_ = 0;

    Device& device_;
    HandleRecord* const handle_;
    const u64 protectedSession_;
    ddi::ClearValue clearValue_{};
    u32 allocation_ = 0;
    const Heap* heap_ = nullptr;
    const Resource* placedIn_ = nullptr;
    u64 placementOffset_ = 0;
    std::optional<AllocationQuestion> question_;  // for AllocationInfo; none for opened resources
    std::shared_ptr<ExtensionHeap> extension_;
    ResourcePasses passes_;
    std::shared_ptr<PresentedImage> presented_;

    TilePlaceholder placeholder_;
    // The mappings are declared after the layouts that they use, so that the mappings are released first.
    std::array<siblings::OwnedLayout, SurfaceCount> layouts_;
    std::array<std::optional<SwizzledRange>, FirstAuxiliary> ranges_;
    std::array<std::optional<ReservedSurface>, 2> reservedSurfaces_;
    std::optional<PresentableMapping> screenMapping_;
};

}  // namespace BRIVO
