#include "resources/heap.h"

#include <algorithm>

#include "core/adapter.h"
#include "core/device.h"
#include "platform/memory.h"
#include "siblings/skm_allocation.h"

namespace BRIVO {

namespace {

using siblings::SkmFlags0;
using siblings::SkmFlags1;
using siblings::SkmFlags2;
using siblings::SkmLayoutDescription;
using siblings::SkmResourceInfo;

constexpr HRESULT NoAddress = MakeResult(0xC02625E4);

// Bits of `flags2`
constexpr u32 AllocationPlacement = 1u << 18 | SkmFlags2::RefusedOnce;
constexpr u32 SharedWithResource = AllocationPlacement | SkmFlags2::CpuCacheable | SkmFlags2::NotCpuVisible;

SkmLayoutDescription DescribeBuffer(u64 size, u32 flags2) {
    return {.resourceType = siblings::SkmResourceType::Buffer,
            .format = siblings::SkmFormatCode::Bits8,
            .flags0 = SkmFlags0::AnyUse,
            .flags1 = SkmFlags1::Heap,
            .flags2 = flags2 | SkmFlags2::Linear,
            .width = size,
            .height = 1,
            .depth = 1,
            .arraySize = 1,
            .baseAlignment = 0x10000,
            .byte132 = 1};
}

u32 FlagsOf(const Device& device, const ddi::HeapDescription& description) {
    if ((description.flags & ddi::HeapDescription::Primary) != 0) return SkmFlags2::NotCpuVisible;
    if (description.cpuPageProperty == ddi::HeapDescription::WriteBack) return SkmFlags2::CpuCacheable;
    const bool isHidden = description.cpuPageProperty == ddi::HeapDescription::NoCpuAccess &&
                          !device.switches.heapsAlwaysCpuVisible;
    return isHidden ? SkmFlags2::NotCpuVisible : 0;
}

void TakeFlags(u32& word, u32 from, u32 mask) {
    word = (word & ~mask) | (from & mask);
}

// Whether the kernel-mode driver can move this memory on request. Memory that is not resident must be moved
// before it can be locked.
bool CanBeMoved(const SkmResourceInfo& layout) {
    constexpr u32 Fixed1 = 1u << 12;
    constexpr u32 Fixed2 = AllocationPlacement | 1u << 20 | SkmFlags2::NotCpuVisible | 1u << 30;
    return (layout.flags0 & SkmFlags0::OnScreen) == 0 && (layout.flags1 & Fixed1) == 0 &&
           (layout.flags2 & Fixed2) == 0;
}

void MoveToNode(const Device& device, const SkmResourceInfo& layout, u32 allocation) {
    constexpr u32 NodeBits = 0x1F, SegmentsAndPreference = 6;
    constexpr HRESULT StatusPending{0x103};  // this callback returns it in place of E_PENDING
    const u32 node = layout.context->nodeOrdinal & NodeBits;
    ddi::UpdateAllocationPropertyArguments arguments{.pagingQueue = device.memory.PagingQueue(),
                                                     .allocation = allocation,
                                                     .supportedSegments = 1u << (node != 0 ? node - 1 : 0),
                                                     .preferredSegment = node,
                                                     .properties = SegmentsAndPreference};
    const HRESULT result = device.kernel->UpdateAllocationProperty(device.runtimeHandle, &arguments);
    const bool isPending = result == E_PENDING || result == StatusPending;
    ThrowIfFailed(isPending ? device.memory.WaitForPagingFence(arguments.pagingFenceValue) : result);
}

// Gives the resource's record the heap's size while the memory is allocated: the kernel-mode driver reads
// both the purpose and the size of an allocation from that record.
class SizedAsHeap {
  public:
    SizedAsHeap(SkmResourceInfo& record, SkmResourceInfo& heap)
        : record_(record), heap_(heap), mainSize_(record.mainSize), alignment_(record.alignment) {
        record.mainSize = heap.mainSize - record.firstAuxSize - record.secondAuxSize;
        if ((record.flags1 & SkmFlags1::AuxInside) == 0) record.alignment = heap.alignment;
        record.heapWord = heap.heapWord;
    }
    ~SizedAsHeap() {
        record_.mainSize = mainSize_;
        record_.alignment = alignment_;
        heap_.heapWord = record_.heapWord;
    }
    SizedAsHeap(const SizedAsHeap&) = delete;
    SizedAsHeap& operator=(const SizedAsHeap&) = delete;

  private:
    SkmResourceInfo& record_;
    SkmResourceInfo& heap_;
    const u64 mainSize_;
    const u32 alignment_;
};

// Whether the record keeps its own sizes while the memory is allocated. This is so if it fills the heap and
// has auxiliary surfaces inside: a device that opens the allocation finds these by the size of the main
// surface.
bool KeepsSizes(const SkmResourceInfo& record, const SkmResourceInfo& heap) {
    constexpr u64 AllocationStep = 64 << 10;
    return (record.flags1 & SkmFlags1::AuxInside) != 0 &&
           base::AlignUp(siblings::GetAllocationSize(record), AllocationStep) >= heap.mainSize;
}

}  // namespace

Heap::Heap(Device& device, const ddi::HeapDescription& description, const Options& options,
           Resource* resource)
    : Heap(device, options.runtimeResource) {
    if (options.isExtension) {
        extension_ = std::make_shared<ExtensionHeap>(Require(resource)->Shape().width);
        cpuAddress_ = extension_->Pages()->Data();
        resource->PlaceIn(extension_);
        return;
    }
    AllocateMemory(description, resource);
    if (resource != nullptr) resource->PlaceIn(*this);
}

Heap::Heap(Device& device, Resource& opened, u64 runtimeResource) : Heap(device, runtimeResource) {
    MapOpenedAllocation(opened);
    opened.PlaceIn(*this);
}

// Makes the heap large enough for the whole resource: the size that the runtime gives may cover only the main
// surface.
void Heap::AllocateMemory(const ddi::HeapDescription& description, Resource* resource) {
    SkmLayoutDescription buffer = DescribeBuffer(description.size, FlagsOf(device_, description));
    if (resource != nullptr) {
        buffer.width = std::max(description.size, resource->Size());
        buffer.video = device_.adapter.video.NumberOf(resource->ProtectedSession());
    }
    layout_ = siblings::CreateLayout(device_.memory.Layouts(), buffer);
    RequestAllocation(resource);
    MapForGpu(allocation_, resource);
}

void Heap::MapOpenedAllocation(const Resource& opened) {
    const SkmResourceInfo& resource = opened.Layout();
    const u32 flags2 = FlagsOf(device_, {});
    layout_ = siblings::CreateLayout(device_.memory.Layouts(), DescribeBuffer(opened.Size(), flags2));
    TakeFlags(layout_->flags2, resource.flags2, AllocationPlacement);
    TakeFlags(layout_->flags3, resource.flags3, siblings::SkmFlags3::UncompressedPolicy);
    MapForGpu(opened.Allocation(), nullptr);
    allocation_ = opened.Allocation();  // set last: if opening fails, the runtime frees it
}

void Heap::RequestAllocation(Resource* resource) {
    SkmResourceInfo& described = resource != nullptr ? resource->Layout() : *layout_;
    std::optional<SizedAsHeap> sized;
    if (resource != nullptr) {
        TakeFlags(described.flags2, layout_->flags2, SharedWithResource);
        if (!KeepsSizes(described, *layout_)) sized.emplace(described, *layout_);
    }
    const auto allocate = [&] {
        return device_.memory.AllocateGpuMemory(described, ResidencyPriority::Normal, runtimeResource_,
                                                &allocation_);
    };
    HRESULT result = allocate();
    if (result == E_INVALIDARG) {
        described.flags2 |= SkmFlags2::RefusedOnce;
        layout_->flags2 |= SkmFlags2::RefusedOnce;
        result = allocate();
    }
    ThrowIfFailed(result);
}

void Heap::MapForGpu(u32 allocation, Resource* resource) {
    size_ = siblings::GetAllocationSize(*layout_);
    if (device_.memory.MapsGpuAddresses()) {
        gpuAddress_ = MapGpuAddress(allocation, resource);
    } else {
        cpuAddress_ = Lock(allocation);
        gpuAddress_ = reinterpret_cast<u64>(cpuAddress_.load());
    }
    layout_->mappedAddress = gpuAddress_;
}

u64 Heap::MapGpuAddress(u32 allocation, Resource* resource) const {
    const ddi::AddressWindow window = device_.memory.WindowFor(*layout_);
    const u64 pages = layout_->mainSize / platform::PageSize;
    const u32 cachePolicy = siblings::GetCachePolicyIndex(*layout_);
    siblings::SkmMapRequest request{.pagingQueue = device_.memory.PagingQueue(),
                                    .minimum = window.base,
                                    .maximum = window.end,
                                    .allocation = allocation,
                                    .sizeInPages = pages,
                                    .protection = 1,
                                    .driverProtection = cachePolicy};
    if (resource != nullptr && resource->MapForScreen(request)) return request.addresses[0];
    ddi::MapGpuAddressArguments arguments{.minimum = window.base,
                                          .maximum = window.end,
                                          .allocation = allocation,
                                          .sizeInPages = pages,
                                          .protection = 1,
                                          .driverProtection = cachePolicy};
    ThrowIfFailed(device_.memory.MapGpuVirtualAddress(&arguments));
    return arguments.address;
}

HRESULT Heap::FreeMemory() noexcept {
    const u32 allocation = std::exchange(allocation_, 0);
    if (allocation == 0) return S_OK;
    return runtimeResource_ != 0 ? device_.memory.DeallocateResource(runtimeResource_)
                                 : device_.memory.FreeGpuMemory(allocation);
}

// --- Mapping for the processor ---

u8* Heap::MapHeapMemory() {
    u8* address = cpuAddress_;
    if (address == nullptr) cpuAddress_ = address = Lock(allocation_);
    return address;
}

u8* Heap::Lock(u32 allocation) const {
    void* data = nullptr;
    HRESULT result = device_.memory.Lock(allocation, &data);
    if (result == E_FAIL && CanBeMoved(*layout_)) {
        MoveToNode(device_, *layout_, allocation);
        result = device_.memory.Lock(allocation, &data);
    }
    ThrowIfFailed(result);
    if (data == nullptr) throw Exception(NoAddress);
    return static_cast<u8*>(data);
}

}  // namespace BRIVO
