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
    siblings::SkmResourceInfo* layout = nullptr;  // the main surface's for one that lies inside it
    u64 gpuAddress = 0;
    u64 offset = 0;  // from the start of the main surface
    u64 size = 0;

    explicit operator bool() const { return layout != nullptr; }
};

// What a resource is: as the runtime described it, apart from what the driver changed.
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
// it is placed in memory. Nothing but the tile placeholder changes after that, so it is read without a lock.
class Resource {
  public:
    struct Options {
        HandleRecord* handle = nullptr;
        u64 protectedSession = 0;
        bool isReserved = false;
        bool isPresentable = false;
        bool isCpuVisible = false;
        bool hasViewsPastCompression = false;  // in formats that its lossless compression does not suit
        const ddi::ClearValue* clearValue = nullptr;
        const AllocationQuestion* question = nullptr;  // what the runtime may ask of its memory; copied
    };

    // Placed in the buffer that the description names; without one, its heap places it.
    Resource(Device& device, const ddi::ResourceDescription& description, const Options& options);
    // Shared by another device: the layout comes with the allocation.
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
    // The address of a range in a buffer. Throws E_INVALIDARG unless all of the range lies there.
    u64 AddressOfBytes(u64 offset, u64 size) const {
        if (!IsBuffer() || offset > shape_.width || size > shape_.width - offset)
            throw Exception(E_INVALIDARG);
        return gpuAddress_ + offset;
    }
    siblings::SkmResourceInfo& Layout() const { return *surfaces_[MainSurface].layout; }
    u32 Allocation() const { return allocation_; }  // 0 for placed and for reserved resources

    // The auxiliary surfaces, by bits of AuxMask and numbers of AuxSurface
    u32 Auxiliaries() const { return auxMask_; }
    bool HasAuxiliary(u32 mask) const { return (auxMask_ & mask) != 0; }
    const ResourceAllocation& Auxiliary(u32 surface) const { return surfaces_[FirstAuxiliary + surface]; }
    const ResourceAllocation& HierarchicalDepth() const { return Auxiliary(AuxSurface::HierarchicalDepth); }
    const ResourceAllocation& Stencil() const { return Auxiliary(AuxSurface::Stencil); }
    const ResourceAllocation& Compression() const { return Auxiliary(AuxSurface::Compression); }
    // The format of the views through which the texture can be fast-cleared: its one clear color has one
    // meaning. Unknown where there are no such views.
    ddi::Format FastClearFormat() const;
    // The clear color's surface, where the GPU also keeps the state of the compression. 0 without one.
    u64 AuxStateAddress() const { return auxStateAddress_; }

    // Planes in the standard swizzle, apart from the first one: that is the main surface.
    u32 ExtraPlaneCount() const { return extraPlaneCount_; }
    const ResourceAllocation& ExtraPlane(u32 index) const { return surfaces_[FirstExtraPlane + index]; }

    // All that the texture decides in a view through which shaders read it, to be joined with the view's own
    // fields: type, format, channels, mips and slices. A buffer decides only the tiled-resource mode.
    const SurfaceStateDescriptor& ViewState() const { return viewState_; }
    const SurfaceStateDescriptor& StencilViewState() const { return stencilViewState_; }
    // Nothing else comes into such a view: no auxiliary surface, no samples, a texel in every element.
    bool HasPlainViews() const { return firstPlainFormat_ != NoPlainFormat; }
    // Not of formats that show the blocks of a compressed texture as texels.
    bool HasPlainViews(ddi::Format format) const { return format >= firstPlainFormat_; }
    // Adds the hierarchical depth or the compression to a view; `mode` is a
    // SurfaceStateDescriptor::AuxiliaryMode.
    void AttachAuxiliary(SurfaceStateDescriptor& view, u32 mode) const;
    // For views that use the memory in this way.
    u32 CacheControl(MemoryUsage usage) const;

    // Worked out when it is asked for, always with the same answer.
    ddi::ResourceAllocationInfo AllocationInfo() const;
    HandleRecord* Handle() const { return handle_; }
    const Heap* GetHeap() const { return heap_; }  // null for reserved resources
    // Where the application writes its requests to the driver; null for ordinary resources.
    const ExtensionHeap* Extension() const { return extension_.get(); }
    // The buffer that spans the heap of a placed resource, and where in it the resource lies.
    const Resource* PlacedIn() const { return placedIn_; }
    u64 PlacementOffset() const { return placementOffset_; }

    // What the post-processing passes keep for an image that is presented. It goes without what cannot be
    // made.
    void CreatePasses(PassObjects wanted, const ddi::ResourceDescription& description) noexcept;
    const ResourcePasses& Passes() const { return passes_; }
    const std::shared_ptr<PresentedImage>& Presented() const { return presented_; }  // null without passes

    // Queues map its tiles to heaps.
    bool IsReserved() const { return reservedSurfaces_[0].has_value(); }
    TilePlaceholder& Placeholder() { return placeholder_; }

    // For its heap: the room that it takes, and how it gets into the memory.
    u64 Size() const { return size_; }
    void PlaceIn(const Heap& heap);
    void PlaceIn(std::shared_ptr<ExtensionHeap> heap);
    // Maps an image for the screen, and answers whether it is one.
    bool MapForScreen(siblings::SkmMapRequest& request);

    // Gives addresses and memory back before the object goes, and answers how that went.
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

    // What barriers and draws read stands together in the first 64 bytes.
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
    std::optional<AllocationQuestion> question_;  // none for opened resources: their layout answers
    std::shared_ptr<ExtensionHeap> extension_;
    ResourcePasses passes_;
    std::shared_ptr<PresentedImage> presented_;

    TilePlaceholder placeholder_;
    // Mappings end before the layouts that they are for.
    std::array<siblings::OwnedLayout, SurfaceCount> layouts_;
    std::array<std::optional<SwizzledRange>, FirstAuxiliary> ranges_;
    std::array<std::optional<ReservedSurface>, 2> reservedSurfaces_;
    std::optional<PresentableMapping> screenMapping_;
};

}  // namespace BRIVO
