#include "sim/runtime/kernel_driver.h"

#include <algorithm>
#include <chrono>
#include <cstring>

#include "base/bytes.h"
#include "platform/control.h"
#include "platform/memory.h"
#include "siblings/skm.h"
#include "sim/gpu/builtin_kernels.h"
#include "sim/gpu/kernels.h"
#include "sim/modules/memory_layout_control.h"

namespace sim {

namespace {

constexpr u64 PageSize = platform::PageSize;

// Flags and other values in the callbacks' records, as the platform defines them.
constexpr u32 Primary = 1, Stereo = 2, OverridesPriority = 4;             // allocations
constexpr u32 AssumeNotInUse = 1, SynchronousDestroy = 2;                 // deallocations
constexpr u32 CannotTrimFurther = 1, MustSucceed = 2;                     // residency
constexpr u32 EvictOnlyIfNecessary = 1, NotWrittenTo = 2;                 // evictions
constexpr u32 LowestOffer = 1, HighestOffer = 4;                          // priorities of offers
constexpr u32 AllPropertyFlags = 0x3, AllProperties = 0xF;                // of an allocation
constexpr u32 AllProtections = 0x1F, LastReservationType = 2;             // GPU addresses
constexpr u32 AllFenceFlags = 0x5FF, NoGpuAccess = 0x80, WaitForAny = 1;  // fences
constexpr u32 AllSignalFlags = 0x7, AllContextFlags = 0x1F;               // signals, contexts
constexpr u32 AllHardwareQueueFlags = 0x1F, NullRendering = 1;            // hardware queues, batches
constexpr u32 LastMarkerMode = 3;

// The bytes that all simulated kernel-mode drivers have reserved. Any other reserved memory is the driver's.
std::atomic<u64> reservedHere = 0;

// Leaves the page after the last one inaccessible, so that an overrun is noticed.
u8* TakeMemory(u64 size) {
    auto* const memory = static_cast<u8*>(platform::ReserveMemory(size + PageSize));
    if (memory == nullptr) throw BRIVO::Exception(E_OUTOFMEMORY);
    if (!platform::CommitMemory(memory, size)) {
        platform::ReleaseMemory(memory, size + PageSize);
        throw BRIVO::Exception(E_OUTOFMEMORY);
    }
    reservedHere += size + PageSize;
    return memory;
}

void GiveBackMemory(u8* memory, u64 size) {
    platform::ReleaseMemory(memory, size + PageSize);
    reservedHere -= size + PageSize;
}

template <class Map>
auto& Find(KernelDriver& driver, Map& map, u64 handle, const char* kind) {
    const auto entry = map.find(static_cast<typename Map::key_type>(handle));
    if (entry == map.end()) driver.Refuse("There is no " + std::string(kind) + " " + Hex(handle) + ".");
    return entry->second;
}

}  // namespace

ddi::SignalFromGpuArguments SignalOf(const u32& fence, const u64& context, const u64& value) {
    return {.count = 1, .fences = &fence, .contextCount = 1, .contexts = &context, .values = &value};
}

KernelDriver::KernelDriver() {
    gpu.onDraw = BuiltinKernels(gpu.memory);
    gpu.onDispatch = [this](const Dispatch& dispatch) { RunKernel(gpu.memory, dispatch); };
    ddi::CreatePagingQueueArguments arguments{};
    CreatePagingQueue(&arguments);
    runtimePagingQueue = arguments.pagingQueue;
}

KernelDriver::~KernelDriver() {
    for (auto& [handle, allocation] : allocations_) {
        if (allocation.ownsMemory) GiveBackMemory(allocation.memory, allocation.size);
    }
}

void KernelDriver::Refuse(std::string problem) {
    problems.push_back(std::move(problem));
    throw BRIVO::Exception(E_INVALIDARG);
}

void KernelDriver::RefuseUnlessZero(const char* what, std::initializer_list<u64> reserved) {
    for (const u64 word : reserved) {
        if (word != 0) Refuse(std::string(what) + " has a reserved word with " + Hex(word) + ".");
    }
}

void KernelDriver::RefuseFlags(const char* what, u32 flags, u32 known) {
    if ((flags & ~known) != 0)
        Refuse(std::string(what) + " has the unknown flags " + Hex(flags & ~known) + ".");
}

// Allocations and residency

const KernelDriver::Allocation& KernelDriver::FindAllocation(u32 handle) {
    return AllocationOf(handle);
}

KernelDriver::Allocation& KernelDriver::AllocationOf(u32 handle) {
    return Find(*this, allocations_, handle, "allocation");
}

u64 KernelDriver::LayoutSize(const void* privateData, u32 privateDataSize) {
    if (privateData == nullptr || privateDataSize != sizeof(siblings::SkmResourceInfo)) {
        Refuse("The private data of an allocation has " + std::to_string(privateDataSize) + " bytes.");
    }
    const auto* layout = static_cast<const siblings::SkmResourceInfo*>(privateData);
    const u64 size = layout->mainSize + layout->firstAuxSize + layout->secondAuxSize;
    if (size == 0) Refuse("An allocation has no size.");
    if (layout->systemMemory != 0) return base::AlignUp(size, PageSize);
    const bool isLarge = layout->operations != nullptr && layout->operations->IsRoundedTo2M != nullptr &&
                         layout->operations->IsRoundedTo2M(layout);
    return base::AlignUp(size, isLarge ? 2 << 20 : 64 << 10);
}

template <class Description>
HRESULT KernelDriver::Allocate(ddi::AllocateArguments<Description>* arguments) {
    RefuseUnlessZero("A request for allocations", {reinterpret_cast<u64>(arguments->privateData),
                                                   arguments->privateDataSize, arguments->kernelResource});
    for (u32 i = 0; i < arguments->count; ++i) {
        Description& description = arguments->descriptions[i];
        Allocation allocation{};
        allocation.size = LayoutSize(description.privateData, description.privateDataSize);
        allocation.ownsMemory = description.systemMemory == nullptr;
        allocation.runtimeResource = arguments->runtimeResource;
        allocation.flags = description.flags;
        if constexpr (requires { description.priority; }) {
            RefuseFlags("An allocation", description.flags, Primary | Stereo | OverridesPriority);
            for (const u64 word : description.reserved) RefuseUnlessZero("An allocation", {word});
            allocation.priority = description.priority;
        } else {
            RefuseFlags("An allocation", description.flags, Primary | Stereo);
        }
        const u8* data = static_cast<const u8*>(description.privateData);
        allocation.privateData.assign(data, data + description.privateDataSize);
        // A kernel-mode driver may write to private data, so the driver must not pass constant memory.
        std::ranges::copy(allocation.privateData, const_cast<u8*>(data));
        allocation.memory = allocation.ownsMemory
                                ? TakeMemory(allocation.size)
                                : static_cast<u8*>(const_cast<void*>(description.systemMemory));
        if (allocation.ownsMemory && freshMemory != 0)
            std::memset(allocation.memory, freshMemory, allocation.size);
        description.allocation = ++lastHandle_;
        if (!allocation.ownsMemory) ShareAddress(description.allocation, allocation);
        allocations_.emplace(description.allocation, std::move(allocation));
    }
    return S_OK;
}
template HRESULT KernelDriver::Allocate(ddi::AllocateArguments<ddi::AllocationDescription>*);
template HRESULT KernelDriver::Allocate(ddi::AllocateArguments<ddi::AllocationDescription2>*);

HRESULT KernelDriver::Deallocate(const ddi::DeallocateArguments* arguments) {
    RefuseFlags("A deallocation", arguments->flags, AssumeNotInUse | SynchronousDestroy);
    std::vector<u32> handles(arguments->allocations, arguments->allocations + arguments->count);
    if (arguments->runtimeResource != 0) {
        for (const auto& [handle, allocation] : allocations_) {
            if (allocation.runtimeResource == arguments->runtimeResource) handles.push_back(handle);
        }
    }
    for (const u32 handle : handles) {
        const Allocation allocation = std::move(AllocationOf(handle));
        addresses.FreeAllocation(handle);
        allocations_.erase(handle);
        gpu.memory.Forget(allocation.memory, allocation.size);
        if (allocation.sharesAddress) TransferAddress(allocation);
        if (allocation.ownsMemory) FreeMemory(allocation);
    }
    return S_OK;
}

// Several allocations of the same memory share one address. If one of them is freed, another one takes it
// over.
void KernelDriver::TransferAddress(const Allocation& allocation) {
    for (auto& [handle, other] : allocations_) {
        if (other.memory == allocation.memory && other.sharesAddress) return ShareAddress(handle, other);
    }
}

// Frees the memory, unless another device has opened the allocation: then that one owns the memory.
void KernelDriver::FreeMemory(const Allocation& allocation) {
    for (auto& [handle, other] : allocations_) {
        if (other.memory != allocation.memory) continue;
        other.ownsMemory = true;
        return;
    }
    GiveBackMemory(allocation.memory, allocation.size);
}

u32 KernelDriver::OpenAllocation(u32 handle, u64 runtimeResource) {
    Allocation opened = AllocationOf(handle);
    opened.ownsMemory = false;
    opened.hasGpuAddress = opened.sharesAddress = false;
    opened.runtimeResource = runtimeResource;
    allocations_.emplace(++lastHandle_, std::move(opened));
    return lastHandle_;
}

// Lets the GPU access an allocation that the driver has not mapped, under the processor's address.
void KernelDriver::ShareAddress(u32 handle, Allocation& allocation) {
    const u64 address = reinterpret_cast<u64>(allocation.memory);
    addresses.ReserveAt(address, allocation.size, handle);
    addresses.Map(address, allocation.size, allocation.memory, handle);
    allocation.hasGpuAddress = allocation.sharesAddress = true;
}

HRESULT KernelDriver::Lock(ddi::LockArguments* arguments) {
    RefuseFlags("A lock", arguments->flags, 0);
    Allocation& allocation = AllocationOf(arguments->allocation);
    if (!allocation.isResident) return E_FAIL;
    if (!allocation.hasGpuAddress) ShareAddress(arguments->allocation, allocation);
    arguments->data = allocation.memory;
    return S_OK;
}

HRESULT KernelDriver::Unlock(const ddi::UnlockArguments* arguments) {
    AllocationOf(arguments->allocation);
    return S_OK;
}

HRESULT KernelDriver::Page(u32 pagingQueue, u64* fenceValue, Allocation* allocation) {
    PagingQueue& queue = PagingQueueOf(pagingQueue);
    *fenceValue = ++queue.lastValue;
    if (allocation != nullptr) allocation->usableFrom = {queue.fence, queue.lastValue};
    if (isPagingSlow) return E_PENDING;
    Set(queue.fence, queue.lastValue);
    return S_OK;
}

HRESULT KernelDriver::MakeAllResident(u32 pagingQueue, u32 count, const u32* allocations, u64* fenceValue) {
    HRESULT result = S_OK;
    for (u32 i = 0; i < count; ++i) {
        Allocation& allocation = AllocationOf(allocations[i]);
        allocation.isResident = true;
        result = Page(pagingQueue, fenceValue, &allocation);
    }
    return result;
}

HRESULT KernelDriver::MakeResident(ddi::MakeResidentArguments* arguments) {
    RefuseFlags("MakeResident", arguments->flags, CannotTrimFurther | MustSucceed);
    if (arguments->flags == MustSucceed)
        Refuse("MakeResident has the flag MustSucceed without CannotTrimFurther.");
    return MakeAllResident(arguments->pagingQueue, arguments->count, arguments->allocations,
                           &arguments->pagingFenceValue);
}

HRESULT KernelDriver::Evict(ddi::EvictArguments* arguments) {
    RefuseFlags("Evict", arguments->flags, EvictOnlyIfNecessary | NotWrittenTo);
    for (u32 i = 0; i < arguments->count; ++i) AllocationOf(arguments->allocations[i]).isResident = false;
    return S_OK;
}

HRESULT KernelDriver::Offer(const ddi::OfferArguments* arguments) {
    if (arguments->priority < LowestOffer || arguments->priority > HighestOffer) {
        Refuse("Memory is offered with the priority " + std::to_string(arguments->priority) + ".");
    }
    for (u32 i = 0; i < arguments->count; ++i) AllocationOf(arguments->allocations[i]).isResident = false;
    return S_OK;
}

HRESULT KernelDriver::Reclaim(u32 pagingQueue, ddi::ReclaimArguments* arguments) {
    if (arguments->results != nullptr) std::fill_n(arguments->results, arguments->count, 0);
    return MakeAllResident(pagingQueue, arguments->count, arguments->allocations,
                           &arguments->pagingFenceValue);
}

HRESULT KernelDriver::UpdateAllocationProperty(ddi::UpdateAllocationPropertyArguments* arguments) {
    constexpr HRESULT StatusPending{0x103};  // only this callback returns it
    RefuseFlags("An allocation's property", arguments->flags, AllPropertyFlags);
    RefuseFlags("The set of an allocation's properties", arguments->properties, AllProperties);
    if (arguments->properties == 0) Refuse("No property of an allocation is set.");
    const HRESULT result =
        MakeAllResident(arguments->pagingQueue, 1, &arguments->allocation, &arguments->pagingFenceValue);
    return result == E_PENDING ? StatusPending : result;
}

// GPU addresses

HRESULT KernelDriver::ReserveGpuAddress(ddi::ReserveGpuAddressArguments* arguments) {
    if (arguments->reservationType > LastReservationType) {
        Refuse("Unknown reservation type " + std::to_string(arguments->reservationType) + ".");
    }
    const auto address = addresses.Reserve(arguments->size, arguments->minimum, arguments->maximum);
    if (!address) throw BRIVO::Exception(E_OUTOFMEMORY);
    arguments->address = *address;
    if (arguments->driverProtection == RangeWithMemory) BackWithMemory(*address, arguments->size);
    return Page(arguments->pagingQueue, &arguments->pagingFenceValue);
}

void KernelDriver::BackWithMemory(u64 address, u64 size) {
    std::vector<u8>& memory = memoryOfRanges_[address];
    memory.assign(size, 0);
    addresses.Map(address, size, memory.data(), 0);
}

void KernelDriver::FreeRange(u64 address) {
    addresses.Free(address);
    memoryOfRanges_.erase(address);
}

HRESULT KernelDriver::MapGpuAddress(ddi::MapGpuAddressArguments* arguments) {
    RefuseFlags("A mapping's protection", static_cast<u32>(arguments->protection), AllProtections);
    RefuseUnlessZero("A mapping",
                     {arguments->protection >> 32, arguments->reserved[0], arguments->reserved[1]});
    Allocation& allocation = AllocationOf(arguments->allocation);
    const u64 offset = arguments->offsetInPages * PageSize;
    const u64 size = arguments->sizeInPages * PageSize;
    if (size == 0 || offset + size > allocation.size) {
        Refuse("Allocation " + Hex(arguments->allocation) + " has " + Hex(allocation.size) + " bytes, not " +
               Hex(size) + " from " + Hex(offset) + " on.");
    }
    if (arguments->base != 0) {
        if (!addresses.Contains(arguments->base, size)) Refuse(Hex(arguments->base) + " is not reserved.");
        arguments->address = arguments->base;
    } else {
        const auto address =
            addresses.Reserve(size, arguments->minimum, arguments->maximum, arguments->allocation);
        if (!address) throw BRIVO::Exception(E_OUTOFMEMORY);
        arguments->address = *address;
    }
    addresses.Map(arguments->address, size, allocation.memory + offset, arguments->allocation);
    allocation.hasGpuAddress = true;
    return Page(arguments->pagingQueue, &arguments->pagingFenceValue, &allocation);
}

HRESULT KernelDriver::FreeGpuAddress(const ddi::FreeGpuAddressArguments* arguments) {
    if (!addresses.Contains(arguments->address, arguments->size)) {
        Refuse("The GPU addresses from " + Hex(arguments->address) + " on are not reserved.");
    }
    FreeRange(arguments->address);
    return S_OK;
}

GpuMemory::Run KernelDriver::Reach(u64 address) {
    const auto place = addresses.Find(address);
    if (!place) throw GpuFault("No memory is mapped at the GPU address " + Hex(address) + ".");
    if (place->allocation != 0) {
        const Allocation& allocation = allocations_.at(place->allocation);
        const bool isPaged = allocation.usableFrom.fence == 0 || IsReached(allocation.usableFrom);
        if (!allocation.isResident || !isPaged) {
            throw GpuFault("The allocation at the GPU address " + Hex(address) + " is not resident.");
        }
    }
    return {place->memory, place->size};
}

// Fences and paging queues

KernelDriver::PagingQueue& KernelDriver::PagingQueueOf(u32 handle) {
    return Find(*this, pagingQueues_, handle, "paging queue");
}

u64& KernelDriver::ValueOf(u32 fence) {
    return *Find(*this, fences_, fence, "fence").value;
}

u32 KernelDriver::MakeFence(u64 initialValue, bool isOwned) {
    const u32 handle = ++lastHandle_;
    fences_[handle] = {std::make_unique<u64>(initialValue), isOwned};
    return handle;
}

HRESULT KernelDriver::CreatePagingQueue(ddi::CreatePagingQueueArguments* arguments) {
    if (static_cast<i32>(arguments->priority) < -1 || static_cast<i32>(arguments->priority) > 1) {
        Refuse("A paging queue has the priority " + Hex(arguments->priority) + ".");
    }
    if (arguments->physicalAdapter != 0) {
        Refuse("There is no physical adapter " + Hex(arguments->physicalAdapter) + ".");
    }
    arguments->fence = MakeFence(0, true);
    arguments->fenceValue = &ValueOf(arguments->fence);
    arguments->pagingQueue = ++lastHandle_;
    pagingQueues_[arguments->pagingQueue] = {arguments->fence};
    return S_OK;
}

HRESULT KernelDriver::DestroyPagingQueue(const ddi::DestroyPagingQueueArguments* arguments) {
    fences_.erase(PagingQueueOf(arguments->pagingQueue).fence);
    pagingQueues_.erase(arguments->pagingQueue);
    return S_OK;
}

HRESULT KernelDriver::CreateFence(ddi::CreateFenceArguments* arguments) {
    if (arguments->type != ddi::CreateFenceArguments::MonitoredFence) {
        Refuse("Unknown fence type " + std::to_string(arguments->type) + ".");
    }
    RefuseFlags("A fence", arguments->flags, AllFenceFlags);
    for (const u64 word : arguments->reserved) RefuseUnlessZero("A fence", {word});
    arguments->fence = MakeFence(arguments->initialValue, false);
    arguments->value = &ValueOf(arguments->fence);
    const bool isMapped = (arguments->flags & NoGpuAccess) == 0;
    arguments->gpuAddress = isMapped ? reinterpret_cast<u64>(arguments->value) : 0;
    return S_OK;
}

HRESULT KernelDriver::DestroyFence(const ddi::DestroyFenceArguments* arguments) {
    ValueOf(arguments->fence);
    fences_.erase(arguments->fence);
    updatesAtFences_.erase(arguments->fence);
    return S_OK;
}

void KernelDriver::Set(u32 fence, u64 value) {
    std::atomic_ref(ValueOf(fence)).store(value, std::memory_order_release);
    if (!updatesAtFences_.empty()) ApplyUpdatesAt(fence);
    fenceMoved_.notify_all();
}

bool KernelDriver::IsReached(const FencePoint& point) {
    return ValueOf(point.fence) >= point.value;
}

void KernelDriver::FinishPagingOf(u32 fence) {
    for (const auto& [handle, queue] : pagingQueues_) {
        if (queue.fence == fence) Set(fence, queue.lastValue);
    }
}

void KernelDriver::FinishPaging() {
    for (const auto& [handle, queue] : pagingQueues_) Set(queue.fence, queue.lastValue);
    RunGpu();
}

HRESULT KernelDriver::WaitFromCpu(const ddi::WaitFromCpuArguments* arguments) {
    RefuseFlags("A wait of the processor", static_cast<u32>(arguments->flags), WaitForAny);
    RefuseUnlessZero("A wait of the processor", {arguments->flags >> 32, arguments->event});
    const bool wasPaused = std::exchange(isGpuPaused, false);
    for (u32 i = 0; i < arguments->count; ++i) FinishPagingOf(arguments->fences[i]);
    RunGpu();
    isGpuPaused = wasPaused;

    std::unique_lock lock(mutex, std::adopt_lock);
    const bool isReached = fenceMoved_.wait_for(lock, std::chrono::seconds(5), [&] {
        for (u32 i = 0; i < arguments->count; ++i) {
            if (!IsReached({arguments->fences[i], arguments->values[i]})) return false;
        }
        return true;
    });
    lock.release();
    if (!isReached) Refuse("The driver waits for a fence value that is never signalled.");
    for (u32 i = 0; i < arguments->count; ++i)
        gpu.memory.races.Order(arguments->fences[i], RaceCheck::Processor);
    return S_OK;
}

// Contexts and hardware queues

// Added to the handles of contexts and hardware queues, so that a handle truncated to 32 bits is invalid.
constexpr u64 WideHandles = u64{0x5C} << 32;

KernelDriver::Engine& KernelDriver::EngineOf(u64 handle) {
    return Find(*this, engines_, handle, "context or hardware queue");
}

HRESULT KernelDriver::CreateContext(ddi::CreateContextArguments* arguments) {
    RefuseFlags("A context", arguments->flags, AllContextFlags);
    if (arguments->node != 0 || arguments->engineAffinity > 1)
        Refuse("A context is on an engine that does not exist.");
    arguments->context = WideHandles + ++lastHandle_;
    engines_[arguments->context] = {arguments->context};
    gpu.memory.races.AddContext(arguments->context);
    return S_OK;
}

HRESULT KernelDriver::DestroyContext(const ddi::DestroyContextArguments* arguments) {
    EngineOf(arguments->context);
    std::erase_if(engines_, [&](const auto& entry) {
        const bool goes = entry.second.context == arguments->context;
        if (goes) fences_.erase(entry.second.progressFence);
        return goes;
    });
    gpu.memory.races.RemoveContext(arguments->context);
    return S_OK;
}

HRESULT KernelDriver::CreateHardwareQueue(ddi::CreateHardwareQueueArguments* arguments) {
    RefuseFlags("A hardware queue", arguments->flags, AllHardwareQueueFlags);
    EngineOf(arguments->context);
    arguments->queue = WideHandles + ++lastHandle_;
    arguments->progressFence = MakeFence(0, true);
    arguments->progressValue = &ValueOf(arguments->progressFence);
    arguments->progressGpuAddress = reinterpret_cast<u64>(arguments->progressValue);
    engines_[arguments->queue] = {arguments->context, arguments->progressFence, {}, {}};
    return S_OK;
}

HRESULT KernelDriver::Submit(const ddi::SubmitArguments* arguments) {
    if (arguments->contextCount != 1) Refuse("A batch must be submitted to one context.");
    RefuseFlags("A batch", arguments->flags, NullRendering);
    for (const u32 word : arguments->reserved) RefuseUnlessZero("A batch", {word});
    RefuseUnlessZero("A batch", {arguments->syncToken, arguments->reservedAtEnd});
    if (arguments->length == 0) Refuse("A batch has no length.");
    if (arguments->markers.mode > LastMarkerMode) {
        Refuse("A batch has markers of the mode " + std::to_string(arguments->markers.mode) + ".");
    }
    EngineOf(arguments->contexts[0]).work.push_back(Batch{arguments->address, arguments->length});
    RunGpu();
    return S_OK;
}

HRESULT KernelDriver::HardwareSubmit(const ddi::HardwareSubmitArguments* arguments) {
    Engine& queue = EngineOf(arguments->queue);
    if (queue.progressFence == 0) Refuse(Hex(arguments->queue) + " is not a hardware queue.");
    RefuseUnlessZero("A batch", {arguments->reserved0, arguments->reserved1, arguments->reserved2[0],
                                 arguments->reserved2[1]});
    if (arguments->length == 0) Refuse("A batch has no length.");
    queue.work.push_back(Batch{arguments->address, arguments->length});
    queue.work.push_back(Signal{{queue.progressFence, arguments->progressValue}});
    RunGpu();
    return S_OK;
}

HRESULT KernelDriver::WaitFromGpu(const ddi::WaitFromGpuArguments* arguments) {
    for (const u64 word : arguments->reserved) RefuseUnlessZero("A wait of the GPU", {word});
    for (u32 i = 0; i < arguments->count; ++i) {
        ValueOf(arguments->fences[i]);
        EngineOf(arguments->context).work.push_back(Wait{{arguments->fences[i], arguments->values[i]}});
    }
    RunGpu();
    return S_OK;
}

HRESULT KernelDriver::HardwareWait(const ddi::HardwareWaitArguments* arguments) {
    const ddi::WaitFromGpuArguments same{arguments->queue, arguments->count, arguments->fences,
                                         arguments->values};
    return WaitFromGpu(&same);
}

HRESULT KernelDriver::SignalFromGpu(const ddi::SignalFromGpuArguments* arguments) {
    RefuseFlags("A signal of the GPU", arguments->flags, AllSignalFlags);
    for (const u64 word : arguments->reserved) RefuseUnlessZero("A signal of the GPU", {word});
    for (u32 i = 0; i < arguments->contextCount; ++i) {
        for (u32 j = 0; j < arguments->count; ++j) {
            ValueOf(arguments->fences[j]);
            EngineOf(arguments->contexts[i])
                .work.push_back(Signal{{arguments->fences[j], arguments->values[j]}});
        }
    }
    RunGpu();
    return S_OK;
}

HRESULT KernelDriver::HardwareSignal(const ddi::HardwareSignalArguments* arguments) {
    RefuseFlags("A signal of the GPU", arguments->flags, AllSignalFlags);
    for (u32 i = 0; i < arguments->queueCount; ++i) {
        for (u32 j = 0; j < arguments->count; ++j) {
            ValueOf(arguments->fences[j]);
            EngineOf(arguments->queues[i])
                .work.push_back(Signal{{arguments->fences[j], arguments->values[j]}});
        }
    }
    RunGpu();
    return S_OK;
}

HRESULT KernelDriver::ReportHardwareMarkers(const ddi::HardwareMarkerArguments* arguments) {
    EngineOf(arguments->queue);
    if (arguments->mode == 0 || arguments->mode > LastMarkerMode) {
        Refuse("Markers are reported in the mode " + std::to_string(arguments->mode) + ".");
    }
    return S_OK;
}

// Does the first piece of work in the queue. Returns false if it has to wait.
bool KernelDriver::Step(Engine& engine, std::deque<Work>& queue) {
    const Work& work = queue.front();
    RaceCheck& races = gpu.memory.races;
    if (const auto* wait = std::get_if<Wait>(&work)) {
        if (!fences_.contains(wait->fence)) {
            problems.push_back("A context waits for a fence that was destroyed.");
        } else {
            FinishPagingOf(wait->fence);
            if (!IsReached(*wait)) return false;
            races.Order(wait->fence, engine.context);
        }
    } else if (const auto* signal = std::get_if<Signal>(&work)) {
        races.Order(engine.context, signal->fence);
        if (fences_.contains(signal->fence)) Set(signal->fence, signal->value);
    } else if (const auto* update = std::get_if<AddressUpdate>(&work)) {
        for (const ddi::GpuAddressOperation& operation : update->operations) Apply(operation);
    } else if (isGpuPaused) {
        return false;
    } else {
        if (watchesBatches_) CheckWaitingBatches();
        const Batch& batch = std::get<Batch>(work);
        races.BeginBatch(engine.context);
        try {
            // A hardware queue works in the state of its context.
            gpu.Run(EngineOf(engine.context).state, batch.address, batch.length);
        } catch (const GpuFault& fault) {
            problems.emplace_back(fault.what());
        }
    }
    queue.pop_front();
    return true;
}

void KernelDriver::RunGpu() {
    for (bool isMoving = true; isMoving;) {
        isMoving = false;
        for (auto& [handle, engine] : engines_) {
            while (!engine.work.empty() && Step(engine, engine.work)) isMoving = true;
            while (!engine.updates.empty() && Step(engine, engine.updates)) isMoving = true;
        }
    }
    WatchWaitingBatches();
}

// Remembers the commands that wait to run, for CheckWaitingBatches: only the GPU itself may change them.
void KernelDriver::WatchWaitingBatches() {
    for (auto& [handle, engine] : engines_) {
        for (auto work = engine.work.rbegin(); work != engine.work.rend(); ++work) {
            auto* batch = std::get_if<Batch>(&*work);
            if (batch == nullptr) continue;
            if (batch->words) break;
            batch->words = WordsOfBatch(*this, batch->address);
            watchesBatches_ = true;
        }
    }
}

void KernelDriver::CheckWaitingBatches() {
    watchesBatches_ = false;
    for (auto& [handle, engine] : engines_) {
        for (Work& work : engine.work) {
            auto* batch = std::get_if<Batch>(&work);
            if (batch == nullptr || !batch->words) continue;
            // Either list of words may end early, in memory that was not resident.
            const std::vector<u32> before = *std::exchange(batch->words, std::nullopt);
            const std::vector<u32> now = WordsOfBatch(*this, batch->address);
            const auto [inBefore, inNow] = std::ranges::mismatch(before, now);
            if (inBefore != before.end() && inNow != now.end())
                problems.push_back("The batch at " + Hex(batch->address) + " was changed while it waited.");
        }
    }
}

std::string KernelDriver::Alive() const {
    std::string text;
    const auto add = [&](std::size_t count, const char* one) {
        if (count == 0) return;
        text += (text.empty() ? "" : ", ") + std::to_string(count) + " " + one + (count > 1 ? "s" : "");
    };
    const auto isContext = [](const auto& entry) { return entry.second.context == entry.first; };
    const auto isFree = [](const auto& entry) { return !entry.second.isOwned; };
    add(allocations_.size(), "allocation");
    add(addresses.UnownedRanges(), "GPU address range");
    add(static_cast<std::size_t>(std::count_if(fences_.begin(), fences_.end(), isFree)), "fence");
    add(pagingQueues_.size() - 1, "paging queue");
    add(static_cast<std::size_t>(std::count_if(engines_.begin(), engines_.end(), isContext)), "context");
    add(platform::control::ReservedMemory() - reservedHere, "reserved byte");
    return text;
}

}  // namespace sim
