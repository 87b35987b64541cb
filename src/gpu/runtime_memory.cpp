#include "gpu/runtime_memory.h"

#include "siblings/skm_allocation.h"

namespace BRIVO {

namespace {

constexpr u64 SystemHeapSize = 0xFFFFF000;
constexpr u64 LowRangeSize = 0x800000;
// Flags of a deallocation.
constexpr u32 AssumeNotInUse = 1, SynchronousDestroy = 2;
// Flags of an allocation.
constexpr u32 IsPrimary = 1, IsStereo = 2, OverridesPriority = 4;

template <class Description>
Description Describe(const siblings::SkmResourceInfo& layout) {
    Description description{};
    description.systemMemory = reinterpret_cast<const void*>(siblings::GetSystemMemoryAddress(layout));
    description.privateData = &layout;
    description.privateDataSize = sizeof layout;
    description.presentSource = layout.presentSource;
    if ((layout.flags0 & siblings::SkmFlags0::Presentable) != 0)
        description.flags = layout.arraySize == 2 ? IsPrimary | IsStereo : IsPrimary;
    return description;
}

template <class Description>
ddi::AllocateArguments<Description> RequestFor(Description& description, u64 runtimeResource) {
    return {.runtimeResource = runtimeResource, .count = 1, .descriptions = &description};
}

}  // namespace

RuntimeMemory::RuntimeMemory(const Host& host) : host_(host) {
    if (!MapsGpuAddresses()) {
        instructionHeap_ = std::make_unique<RangeHeap>(std::initializer_list{SystemHeapSize});
        dynamicStateHeap_ =
            std::make_unique<RangeHeap>(std::initializer_list{LowRangeSize, SystemHeapSize - LowRangeSize});
    }
    ThrowIfFailed(Kernel().CreatePagingQueue(RuntimeDevice(), &pagingQueue_));
}

RuntimeMemory::~RuntimeMemory() {
    const ddi::DestroyPagingQueueArguments request{PagingQueue()};
    Kernel().DestroyPagingQueue(RuntimeDevice(), &request);
}

HRESULT RuntimeMemory::AllocateGpuMemory(const siblings::SkmResourceInfo& layout, ResidencyPriority priority,
                                         u64 runtimeResource, u32* allocation, bool overridesPriority) const {
    const auto allocate = [&](auto description, auto callback) {
        auto request = RequestFor(description, runtimeResource);
        const HRESULT result = callback(RuntimeDevice(), &request);
        if (!Failed(result)) *allocation = description.allocation;
        return result;
    };
    if (!UsesCoreLayer()) return allocate(Describe<ddi::AllocationDescription>(layout), Kernel().Allocate);
    auto description = Describe<ddi::AllocationDescription2>(layout);
    description.priority = static_cast<u32>(priority);
    if (overridesPriority) description.flags |= OverridesPriority;
    return allocate(description, CoreLayer().Allocate);
}

HRESULT RuntimeMemory::Deallocate(const ddi::DeallocateArguments& request) const {
    const auto callback = UsesCoreLayer() ? CoreLayer().Deallocate : Kernel().Deallocate2;
    return callback(RuntimeDevice(), &request);
}

HRESULT RuntimeMemory::FreeGpuMemory(u32 allocation) const {
    return Deallocate({.count = 1, .allocations = &allocation, .flags = AssumeNotInUse | SynchronousDestroy});
}

HRESULT RuntimeMemory::DeallocateResource(u64 runtimeResource) const {
    return Deallocate({.runtimeResource = runtimeResource, .flags = AssumeNotInUse | SynchronousDestroy});
}

HRESULT RuntimeMemory::Lock(u32 allocation, void** data) const {
    ddi::LockArguments request{.allocation = allocation};
    const HRESULT result = Kernel().Lock(RuntimeDevice(), &request);
    if (!Failed(result)) *data = request.data;
    return result;
}

HRESULT RuntimeMemory::Unlock(u32 allocation) const {
    const ddi::UnlockArguments request{allocation};
    return Kernel().Unlock(RuntimeDevice(), &request);
}

HRESULT RuntimeMemory::MapGpuVirtualAddress(ddi::MapGpuAddressArguments* request) const {
    request->pagingQueue = PagingQueue();
    const HRESULT result = Kernel().MapGpuAddress(RuntimeDevice(), request);
    return FinishPaging(result, request->pagingFenceValue);
}

HRESULT RuntimeMemory::MakeResident(u32 allocation, u64* pagingFenceValue) const {
    ddi::MakeResidentArguments request{.pagingQueue = PagingQueue(), .count = 1, .allocations = &allocation};
    const HRESULT result = Kernel().MakeResident(RuntimeDevice(), &request);
    *pagingFenceValue = request.pagingFenceValue;
    return FinishPaging(result, request.pagingFenceValue);
}

HRESULT RuntimeMemory::Evict(u32 allocation) const {
    ddi::EvictArguments request{.count = 1, .allocations = &allocation};
    return Kernel().Evict(RuntimeDevice(), &request);
}

HRESULT RuntimeMemory::WaitForPagingFence(u64 value) const {
    const u32 fence = PagingFence();
    const ddi::WaitFromCpuArguments request{.count = 1, .fences = &fence, .values = &value};
    return Kernel().WaitFromCpu(RuntimeDevice(), &request);
}

HRESULT RuntimeMemory::FinishPaging(HRESULT result, u64 pagingFenceValue) const {
    return result == E_PENDING ? WaitForPagingFence(pagingFenceValue) : result;
}

ddi::AddressWindow RuntimeMemory::Window(AddressRange range) const {
    if (const RangeHeap* heap = SystemMemory(range)) return {heap->Base(), heap->Base() + heap->Size()};
    return range == AddressRange::Instructions ? Block().internalBufferWindow : Block().dynamicStateWindow;
}

ddi::AddressWindow RuntimeMemory::WindowFor(const siblings::SkmResourceInfo& layout) const {
    return layout.operations->IsRoundedTo64K(&layout) ? Block().resourceWindow64K : Block().resourceWindow;
}

}  // namespace BRIVO
