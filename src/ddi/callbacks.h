#pragma once

#include <cstddef>

#include "base/failure.h"

// The runtime's callback tables, and the records that the callbacks take. The position of an entry is its
// slot number; unused slots are gaps. Handles of the runtime and of the kernel-mode driver are opaque
// numbers.

namespace ddi {

struct AllocationDescription {  // below interface 20
    u32 allocation;             // out
    const void* systemMemory;
    const void* privateData;
    u32 privateDataSize;
    u32 presentSource;
    u32 flags;
};
static_assert(sizeof(AllocationDescription) == 40);

struct AllocationDescription2 {  // from interface 20 on
    u32 allocation;              // out
    const void* systemMemory;
    const void* privateData;
    u32 privateDataSize;
    u32 presentSource;
    u32 flags;
    u64 gpuAddress;  // out
    u32 priority;
    u64 reserved[5];
};
static_assert(sizeof(AllocationDescription2) == 96 && offsetof(AllocationDescription2, priority) == 48);

template <class Description>
struct AllocateArguments {
    const void* privateData;
    u32 privateDataSize;
    u64 runtimeResource;
    u32 kernelResource;  // out
    u32 count;
    Description* descriptions;
};
static_assert(sizeof(AllocateArguments<AllocationDescription>) == 40);

struct DeallocateArguments {
    u64 runtimeResource;  // 0 if `allocations` lists what to free
    u32 count;
    const u32* allocations;
    u32 flags;
};
static_assert(sizeof(DeallocateArguments) == 32);

struct LockArguments {
    u32 allocation;
    u32 flags;
    void* data;  // out
};

struct UnlockArguments {
    u32 allocation;
};

struct MakeResidentArguments {
    u32 pagingQueue;  // 0 if the callback gets the queue as a separate argument
    u32 count;
    const u32* allocations;
    const u32* priorities;
    u32 flags;
    u64 pagingFenceValue;  // out
    u64 bytesToTrim;       // out
};

struct EvictArguments {
    u32 count;
    const u32* allocations;
    u32 flags;
    u64 bytesToTrim;  // out
};

struct OfferArguments {
    u32 count;
    const u32* allocations;
    u32 priority;
};

struct ReclaimArguments {
    u32 count;
    const u32* allocations;
    u32* results;
    u64 pagingFenceValue;  // out
};

struct MapGpuAddressArguments {
    u32 pagingQueue;
    u64 base;
    u64 minimum;
    u64 maximum;
    u32 allocation;
    u64 offsetInPages;
    u64 sizeInPages;
    u64 protection;
    u64 driverProtection;
    u64 reserved[2];
    u64 address;           // out
    u64 pagingFenceValue;  // out
};
static_assert(sizeof(MapGpuAddressArguments) == 104);

struct ReserveGpuAddressArguments {
    u32 pagingQueue;
    u64 base;  // this and the next three: multiples of 64 KiB
    u64 minimum;
    u64 maximum;
    u64 size;
    u32 reservationType;
    u64 driverProtection;
    u64 address;           // out
    u64 pagingFenceValue;  // out
};
static_assert(sizeof(ReserveGpuAddressArguments) == 72);

struct FreeGpuAddressArguments {
    u64 address;
    u64 size;
};

// One change to the mapping of reserved GPU addresses. The memory-layout module passes it to the runtime.
struct GpuAddressOperation {
    static constexpr u32 Map = 0;
    static constexpr u32 Unmap = 1;
    static constexpr u32 Copy = 2;
    static constexpr u64 ReadsZero = 1u << 2;  // a protection: reads return 0, writes are dropped
    u32 kind;
    u64 address;  // for Copy the source
    u64 size;
    u64 target;  // for Map an allocation, for Unmap a protection, for Copy the destination
    u64 allocationOffset;
    u64 allocationSize;
    u64 reserved[2];
};
static_assert(sizeof(GpuAddressOperation) == 64);

struct UpdateGpuAddressArguments {
    static constexpr u32 DoNotWait = 1;  // of `flags`

    u64 context;  // the changes run in parallel with the work of this context
    u32 fence;    // the changes wait until it has `fenceValue`, then set it to the next value
    u32 count;
    const GpuAddressOperation* operations;
    u32 reserved24;
    u64 reserved32;  // the memory-layout module finds an address here, see SkmTileBatch
    u64 fenceValue;
    u32 flags;
};
static_assert(sizeof(UpdateGpuAddressArguments) == 56);

struct CreateFenceArguments {
    static constexpr u32 MonitoredFence = 5;
    u32 type;
    u32 flags;
    u64 initialValue;
    const volatile u64* value;  // out: points to the current value
    u64 gpuAddress;             // out
    u64 reserved[6];
    u32 fence;  // out
};
static_assert(offsetof(CreateFenceArguments, value) == 16 && offsetof(CreateFenceArguments, fence) == 80);

struct DestroyFenceArguments {
    u32 fence;
};

struct WaitFromCpuArguments {
    u32 count;
    const u32* fences;
    const u64* values;
    u64 event;
    u64 flags;
};

struct WaitFromGpuArguments {
    u64 context;
    u32 count;
    const u32* fences;
    const u64* values;
    u64 reserved[7];
};
static_assert(sizeof(WaitFromGpuArguments) == 88);

struct SignalFromGpuArguments {
    u32 count;
    const u32* fences;
    u32 flags;
    u32 contextCount;
    const u64* contexts;
    const u64* values;  // one for each fence
    u64 reserved[7];
};
static_assert(sizeof(SignalFromGpuArguments) == 96);

struct CreatePagingQueueArguments {
    u32 priority;
    u32 pagingQueue;                 // out
    u32 fence;                       // out
    const volatile u64* fenceValue;  // out
    u32 physicalAdapter;
};
static_assert(sizeof(CreatePagingQueueArguments) == 32);

struct DestroyPagingQueueArguments {
    u32 pagingQueue;
};

struct CreateContextArguments {
    u32 node;
    u32 engineAffinity;
    u32 flags;
    const void* privateData;
    u32 privateDataSize;
    u32 clientHint;
    u64 context;  // out
};
static_assert(offsetof(CreateContextArguments, context) == 32);

struct DestroyContextArguments {
    u64 context;
};

struct CreateHardwareQueueArguments {
    u64 context;
    u32 flags;
    u32 privateDataSize;
    const void* privateData;
    u64 queue;                          // out
    u32 progressFence;                  // out
    const volatile u64* progressValue;  // out
    u64 progressGpuAddress;             // out
};

// The timestamps that a batch writes. In mode 1, `markersOrLists` points to the markers of one command list;
// in mode 3, to a record for each of several lists.
struct SubmitMarkers {
    u32 mode;  // 0: there are no timestamps
    u32 sequence;
    u32 firstMarkerOrListCount;
    u32 markerCount;
    u64 reserved0[2];
    const void* markersOrLists;
    u32 reserved1[7];
    u32 allocationCount;  // of the memory that holds the timestamps
    const u32* allocations;
};
static_assert(sizeof(SubmitMarkers) == 80);

struct SubmitArguments {
    u64 address;
    u32 length;
    u32 flags;
    u32 contextCount;
    u64 contexts[64];
    const void* privateData;
    u32 privateDataSize;
    u32 reserved[17];
    SubmitMarkers markers;
    u64 syncToken;
    u64 reservedAtEnd;
};
static_assert(offsetof(SubmitArguments, contexts) == 24 && offsetof(SubmitArguments, privateData) == 536 &&
              offsetof(SubmitArguments, privateDataSize) == 544 &&
              offsetof(SubmitArguments, markers) == 616 && sizeof(SubmitArguments) == 712);

struct HardwareSubmitArguments {
    u64 queue;
    u64 progressValue;
    u64 address;
    u32 length;
    u32 reserved0;
    u32 privateDataSize;
    u32 reserved1;
    const void* privateData;
    u64 reserved2[2];
};

struct HardwareMarkerArguments {
    u64 queue;
    u64 progressValue;  // of the batch that is submitted next
    u32 chunkCount;
    const void* const* chunks;  // the pieces of memory that hold the timestamps
    const u32* chunkSizes;
    u32 precisionBits;  // of a timestamp
    u32 mode;           // as in SubmitMarkers
    u32 sequence;
    u32 firstMarkerOrListCount;
    u32 markerCount;
    u32 reservedCounts[3];
    const void* markersOrLists;
    u64 reservedLists[3];
    u32 timestampStride;
    u32 completionFence;
    u64 completionValue;
};
static_assert(sizeof(HardwareMarkerArguments) == 120 &&
              offsetof(HardwareMarkerArguments, markersOrLists) == 72);

struct HardwareWaitArguments {
    u64 queue;
    u32 count;
    const u32* fences;
    const u64* values;
};

struct HardwareSignalArguments {
    u32 flags;
    u32 queueCount;
    const u64* queues;
    u32 count;
    const u32* fences;
    const u64* values;
};

struct EscapeArguments {
    u64 device;
    u64 flags;
    void* data;
    u32 size;
    u64 context;
};
static_assert(sizeof(EscapeArguments) == 40);

// Changes properties of one allocation: here, the memory segments that it may lie in.
struct UpdateAllocationPropertyArguments {
    u32 pagingQueue;
    u32 allocation;
    u32 supportedSegments;  // a bit for each
    u32 preferredSegment;
    u32 flags;
    u64 pagingFenceValue;  // out
    u32 properties;        // a bit for each property to set
};
static_assert(sizeof(UpdateAllocationPropertyArguments) == 40);

struct SetDisplayModeArguments {
    u32 allocation;
    u32 formatAttribute;  // out
};

// Asks for a value of the driver's registry key.
struct RegistryQuery {
    static constexpr u32 Dword = 4;
    u32 type;
    u32 flags;
    char16_t name[260];
    u32 valueType;
    u32 reserved[2];
    u32 status;  // out: 0 if the value exists
    u32 value;   // out
    u32 last;
};
static_assert(sizeof(RegistryQuery) == 552 && offsetof(RegistryQuery, valueType) == 528 &&
              offsetof(RegistryQuery, status) == 540);

struct QueryAdapterInfoArguments {
    u32 type;
    void* record;
    u32 recordSize;
};

using Gap = void*;

// D3DDDI_DEVICECALLBACKS. The first argument is the runtime's device handle, for Escape its adapter handle.
// The driver does not call the entries "for the layout module": it only passes them to that module.
struct KernelCallbacks {
    HRESULT (*Allocate)(u64, AllocateArguments<AllocationDescription>*);  // 0: pfnAllocateCb
    HRESULT (*Deallocate)(u64, const DeallocateArguments*);  // 1: pfnDeallocateCb, for the layout module
    Gap gap2[2];
    HRESULT (*SetDisplayMode)(u64, SetDisplayModeArguments*);  // 4: pfnSetDisplayModeCb
    Gap gap5[4];
    HRESULT (*Escape)(u64, EscapeArguments*);  // 9: pfnEscapeCb
    Gap gap10[5];
    HRESULT (*DestroyContext)(u64, const DestroyContextArguments*);  // 15: pfnDestroyContextCb
    Gap gap16;
    HRESULT (*DestroyFence)(u64, const DestroyFenceArguments*);  // 17: pfnDestroySynchronizationObjectCb
    Gap gap18[6];
    HRESULT (*CreateFence)(u64, CreateFenceArguments*);  // 24: pfnCreateSynchronizationObject2Cb
    Gap gap25[4];
    HRESULT (*MakeResident)(u64, MakeResidentArguments*);      // 29: pfnMakeResidentCb
    HRESULT (*Evict)(u64, EvictArguments*);                    // 30: pfnEvictCb
    HRESULT (*WaitFromCpu)(u64, const WaitFromCpuArguments*);  // 31: pfnWaitForSynchronizationObjectFromCpuCb
    Gap gap32;
    HRESULT (*WaitFromGpu)(u64, const WaitFromGpuArguments*);  // 33: pfnWaitForSynchronizationObjectFromGpuCb
    Gap gap34;
    HRESULT (*CreatePagingQueue)(u64, CreatePagingQueueArguments*);          // 35: pfnCreatePagingQueueCb
    HRESULT (*DestroyPagingQueue)(u64, const DestroyPagingQueueArguments*);  // 36: pfnDestroyPagingQueueCb
    HRESULT (*Lock)(u64, LockArguments*);                                    // 37: pfnLock2Cb
    HRESULT (*Unlock)(u64, const UnlockArguments*);                          // 38: pfnUnlock2Cb
    Gap gap39;
    // 40: pfnReserveGpuVirtualAddressCb, for the layout module
    HRESULT (*ReserveGpuAddress)(u64, ReserveGpuAddressArguments*);
    HRESULT (*MapGpuAddress)(u64, MapGpuAddressArguments*);  // 41: pfnMapGpuVirtualAddressCb
    // 42: pfnFreeGpuVirtualAddressCb, for the layout module
    HRESULT (*FreeGpuAddress)(u64, const FreeGpuAddressArguments*);
    // 43: pfnUpdateGpuVirtualAddressCb, for the layout module
    HRESULT (*UpdateGpuAddress)(u64, const UpdateGpuAddressArguments*);
    HRESULT (*CreateContext)(u64, CreateContextArguments*);   // 44: pfnCreateContextVirtualCb
    HRESULT (*Submit)(u64, const SubmitArguments*);           // 45: pfnSubmitCommandCb
    HRESULT (*Deallocate2)(u64, const DeallocateArguments*);  // 46: pfnDeallocate2Cb
    // 47: pfnSignalSynchronizationObjectFromGpu2Cb
    HRESULT (*SignalFromGpu)(u64, const SignalFromGpuArguments*);
    Gap gap48[2];
    // 50: pfnUpdateAllocationPropertyCb
    HRESULT (*UpdateAllocationProperty)(u64, UpdateAllocationPropertyArguments*);
    Gap gap51[6];
    HRESULT (*CreateHardwareQueue)(u64, CreateHardwareQueueArguments*);  // 57: pfnCreateHwQueueCb
    Gap gap58;
    HRESULT (*HardwareSubmit)(u64, const HardwareSubmitArguments*);  // 59: pfnSubmitCommandToHwQueueCb
    HRESULT (*HardwareWait)(u64, const HardwareWaitArguments*);  // 60: pfnSubmitWaitForSyncObjectsToHwQueueCb
    // 61: pfnSubmitSignalSyncObjectsToHwQueueCb
    HRESULT (*HardwareSignal)(u64, const HardwareSignalArguments*);
    Gap gap62[2];
    HRESULT (*ReportHardwareMarkers)(u64, const HardwareMarkerArguments*);  // 64: pfnSubmitHistorySequenceCb
    Gap gap65;
};
static_assert(sizeof(KernelCallbacks) == 66 * 8);
static_assert(offsetof(KernelCallbacks, CreateFence) == 24 * 8 && offsetof(KernelCallbacks, Lock) == 37 * 8 &&
              offsetof(KernelCallbacks, Submit) == 45 * 8 &&
              offsetof(KernelCallbacks, HardwareSubmit) == 59 * 8);

// Returns 0 if the work is accepted. Then exactly one of the two routines is called once, on any thread,
// possibly before this returns.
using QueueBackgroundWorkCallback = HRESULT(u64 device, void (*run)(void*), void (*discard)(void*),
                                            void* context);

// D3D12DDI_CORELAYER_DEVICECALLBACKS, for devices, queues and command lists. The first argument is the
// runtime's handle of the object that the call concerns.
struct CoreLayerCallbacks {
    void (*SetError)(u64 device, HRESULT);                             // 0: pfnSetErrorCb
    void (*SetCommandListError)(u64 commandList, HRESULT);             // 1: pfnSetCommandListErrorCb
    void (*SetCommandListDdiTable)(u64 commandList, u64 tableHandle);  // 2: pfnSetCommandListDDITableCb
    Gap gap3;
    HRESULT (*CreateContext)(u64 queue, CreateContextArguments*);          // 4: pfnCreateContextVirtualCb
    HRESULT (*DestroyContext)(u64 queue, const DestroyContextArguments*);  // 5: pfnDestroyContextCb
    Gap gap6[2];
    HRESULT (*MakeResident)(u64 device, u64 pagingQueue, MakeResidentArguments*);  // 8: pfnMakeResidentCb
    HRESULT (*Evict)(u64 device, EvictArguments*);                                 // 9: pfnEvictCb
    HRESULT (*Reclaim)(u64 device, u64 pagingQueue, ReclaimArguments*);  // 10: pfnReclaimAllocations2Cb
    HRESULT (*Offer)(u64 device, const OfferArguments*);                 // 11: pfnOfferAllocationsCb
    HRESULT (*Allocate)(u64 device, AllocateArguments<AllocationDescription2>*);  // 12: pfnAllocateCb
    HRESULT (*Deallocate)(u64 device, const DeallocateArguments*);                // 13: pfnDeallocateCb
    Gap gap14[2];
    HRESULT (*CreateHardwareQueue)(u64 queue, CreateHardwareQueueArguments*);  // 16: pfnCreateHwQueueCb
    QueueBackgroundWorkCallback* QueueBackgroundWork;  // 17: pfnQueueBackgroundProcessingWorkCb
};
static_assert(offsetof(CoreLayerCallbacks, Allocate) == 12 * 8 && sizeof(CoreLayerCallbacks) == 18 * 8);

// D3D12DDI_SHADERCACHE_CALLBACKS: the runtime's cache of compiled programs, which the driver gets as a device
// option. The second argument is the runtime's handle of a pipeline state, or 0.
struct ShaderCacheCallbacks {
    // 0: pfnShaderCacheGetValueCb
    HRESULT (*Find)(u64 device, u64 pipeline, u64, const void* key, u64 keyLength, void* value, u64* length);
    // 1: pfnShaderCacheStoreValueCb
    HRESULT(*Store)
    (u64 device, u64 pipeline, u64, const void* key, u64 keyLength, const void* value, u64 length);
};
static_assert(sizeof(ShaderCacheCallbacks) == 16);

// D3DDDI_ADAPTERCALLBACKS
struct AdapterCallbacks {
    Gap gap0[2];
    HRESULT (*QueryAdapterInfo)(u64 adapter, QueryAdapterInfoArguments*);  // 2: pfnQueryAdapterInfoCb2
};

}  // namespace ddi
