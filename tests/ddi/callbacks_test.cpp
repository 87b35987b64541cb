#include "tests/ddi/places.h"

#include "ddi/adapter.h"
#include "ddi/callbacks.h"
#include "queue/marker_report.h"

// The runtime's callback tables, the adapter's table, and the records that go with them.

namespace ddi {
namespace {

using ListMarkers = BRIVO::MarkerReport::ListMarkers;

constexpr Place CallbacksTables[] = {
    {AT(KernelCallbacks, Allocate), 0 * 8},
    {AT(KernelCallbacks, Deallocate), 1 * 8},
    {AT(KernelCallbacks, SetDisplayMode), 4 * 8},
    {AT(KernelCallbacks, Escape), 9 * 8},
    {AT(KernelCallbacks, DestroyContext), 15 * 8},
    {AT(KernelCallbacks, DestroyFence), 17 * 8},
    {AT(KernelCallbacks, CreateFence), 24 * 8},
    {AT(KernelCallbacks, MakeResident), 29 * 8},
    {AT(KernelCallbacks, Evict), 30 * 8},
    {AT(KernelCallbacks, WaitFromCpu), 31 * 8},
    {AT(KernelCallbacks, WaitFromGpu), 33 * 8},
    {AT(KernelCallbacks, CreatePagingQueue), 35 * 8},
    {AT(KernelCallbacks, DestroyPagingQueue), 36 * 8},
    {AT(KernelCallbacks, Lock), 37 * 8},
    {AT(KernelCallbacks, Unlock), 38 * 8},
    {AT(KernelCallbacks, ReserveGpuAddress), 40 * 8},
    {AT(KernelCallbacks, MapGpuAddress), 41 * 8},
    {AT(KernelCallbacks, FreeGpuAddress), 42 * 8},
    {AT(KernelCallbacks, UpdateGpuAddress), 43 * 8},
    {AT(KernelCallbacks, CreateContext), 44 * 8},
    {AT(KernelCallbacks, Submit), 45 * 8},
    {AT(KernelCallbacks, Deallocate2), 46 * 8},
    {AT(KernelCallbacks, SignalFromGpu), 47 * 8},
    {AT(KernelCallbacks, UpdateAllocationProperty), 50 * 8},
    {AT(KernelCallbacks, CreateHardwareQueue), 57 * 8},
    {AT(KernelCallbacks, HardwareSubmit), 59 * 8},
    {AT(KernelCallbacks, HardwareWait), 60 * 8},
    {AT(KernelCallbacks, HardwareSignal), 61 * 8},
    {AT(KernelCallbacks, ReportHardwareMarkers), 64 * 8},
    {AT(CoreLayerCallbacks, SetError), 0 * 8},
    {AT(CoreLayerCallbacks, SetCommandListError), 1 * 8},
    {AT(CoreLayerCallbacks, SetCommandListDdiTable), 2 * 8},
    {AT(CoreLayerCallbacks, CreateContext), 4 * 8},
    {AT(CoreLayerCallbacks, DestroyContext), 5 * 8},
    {AT(CoreLayerCallbacks, MakeResident), 8 * 8},
    {AT(CoreLayerCallbacks, Evict), 9 * 8},
    {AT(CoreLayerCallbacks, Reclaim), 10 * 8},
    {AT(CoreLayerCallbacks, Offer), 11 * 8},
    {AT(CoreLayerCallbacks, Allocate), 12 * 8},
    {AT(CoreLayerCallbacks, Deallocate), 13 * 8},
    {AT(CoreLayerCallbacks, CreateHardwareQueue), 16 * 8},
    {AT(CoreLayerCallbacks, QueueBackgroundWork), 17 * 8},
    {AT(AdapterCallbacks, QueryAdapterInfo), 2 * 8},
    {AT(AdapterTable, CalcPrivateDeviceSize), 0 * 8},
    {AT(AdapterTable, CreateDevice), 1 * 8},
    {AT(AdapterTable, CloseAdapter), 2 * 8},
    {AT(AdapterTable, GetSupportedVersions), 3 * 8},
    {AT(AdapterTable, GetCaps), 4 * 8},
    {AT(AdapterTable, GetOptionalDdiTables), 5 * 8},
    {AT(AdapterTable, FillDdiTable), 6 * 8},
    {AT(AdapterTable, DestroyDevice), 7 * 8},
};

constexpr Place CallbacksDocumented[] = {
    {SIZE(OpenAdapterArguments), 32},  // D3D12DDIARG_OPENADAPTER
    {AT(OpenAdapterArguments, runtimeAdapter), 0},
    {AT(OpenAdapterArguments, adapter), 8},
    {AT(OpenAdapterArguments, callbacks), 16},
    {AT(OpenAdapterArguments, table), 24},
    {SIZE(CreateDeviceArguments), 48},  // D3D12DDIARG_CREATEDEVICE_0003
    {AT(CreateDeviceArguments, runtimeDevice), 0},
    {AT(CreateDeviceArguments, interfaceVersion), 8},
    {AT(CreateDeviceArguments, version), 12},
    {AT(CreateDeviceArguments, kernelCallbacks), 16},
    {AT(CreateDeviceArguments, device), 24},
    {AT(CreateDeviceArguments, coreLayerCallbacks), 32},
    {AT(CreateDeviceArguments, flags), 40},
    {SIZE(GetCapsArguments), 32},  // D3D12DDIARG_GETCAPS
    {AT(GetCapsArguments, type), 0},
    {AT(GetCapsArguments, query), 8},
    {AT(GetCapsArguments, data), 16},
    {AT(GetCapsArguments, dataSize), 24},
    {SIZE(AllocationDescription), 40},  // D3DDDI_ALLOCATIONINFO
    {AT(AllocationDescription, allocation), 0},
    {AT(AllocationDescription, systemMemory), 8},
    {AT(AllocationDescription, privateData), 16},
    {AT(AllocationDescription, privateDataSize), 24},
    {AT(AllocationDescription, presentSource), 28},
    {AT(AllocationDescription, flags), 32},
    {SIZE(AllocationDescription2), 96},  // D3D12DDI_ALLOCATION_INFO_0022
    {AT(AllocationDescription2, allocation), 0},
    {AT(AllocationDescription2, systemMemory), 8},
    {AT(AllocationDescription2, privateData), 16},
    {AT(AllocationDescription2, privateDataSize), 24},
    {AT(AllocationDescription2, presentSource), 28},
    {AT(AllocationDescription2, flags), 32},
    {AT(AllocationDescription2, gpuAddress), 40},
    {AT(AllocationDescription2, priority), 48},
    {SIZE(AllocateArguments<AllocationDescription2>), 40},  // D3D12DDICB_ALLOCATE_0022
    {AT(AllocateArguments<AllocationDescription2>, privateData), 0},
    {AT(AllocateArguments<AllocationDescription2>, privateDataSize), 8},
    {AT(AllocateArguments<AllocationDescription2>, runtimeResource), 16},
    {AT(AllocateArguments<AllocationDescription2>, kernelResource), 24},
    {AT(AllocateArguments<AllocationDescription2>, count), 28},
    {AT(AllocateArguments<AllocationDescription2>, descriptions), 32},
    {SIZE(DeallocateArguments), 32},  // D3D12DDICB_DEALLOCATE_0022
    {AT(DeallocateArguments, runtimeResource), 0},
    {AT(DeallocateArguments, count), 8},
    {AT(DeallocateArguments, allocations), 16},
    {AT(DeallocateArguments, flags), 24},
    {SIZE(LockArguments), 16},  // D3DDDICB_LOCK2
    {AT(LockArguments, allocation), 0},
    {AT(LockArguments, flags), 4},
    {AT(LockArguments, data), 8},
    {SIZE(UnlockArguments), 4},  // D3DDDICB_UNLOCK2
    {AT(UnlockArguments, allocation), 0},
    {SIZE(MakeResidentArguments), 48},  // D3DDDI_MAKERESIDENT
    {AT(MakeResidentArguments, pagingQueue), 0},
    {AT(MakeResidentArguments, count), 4},
    {AT(MakeResidentArguments, allocations), 8},
    {AT(MakeResidentArguments, priorities), 16},
    {AT(MakeResidentArguments, flags), 24},
    {AT(MakeResidentArguments, pagingFenceValue), 32},
    {AT(MakeResidentArguments, bytesToTrim), 40},
    {SIZE(EvictArguments), 32},  // D3DDDICB_EVICT
    {AT(EvictArguments, count), 0},
    {AT(EvictArguments, allocations), 8},
    {AT(EvictArguments, flags), 16},
    {AT(EvictArguments, bytesToTrim), 24},
    {SIZE(OfferArguments), 24},  // D3D12DDICB_OFFERALLOCATIONS
    {AT(OfferArguments, count), 0},
    {AT(OfferArguments, allocations), 8},
    {AT(OfferArguments, priority), 16},
    {SIZE(ReclaimArguments), 32},  // D3D12DDICB_RECLAIMALLOCATIONS2
    {AT(ReclaimArguments, count), 0},
    {AT(ReclaimArguments, allocations), 8},
    {AT(ReclaimArguments, results), 16},
    {AT(ReclaimArguments, pagingFenceValue), 24},
    {SIZE(MapGpuAddressArguments), 104},  // D3DDDI_MAPGPUVIRTUALADDRESS
    {AT(MapGpuAddressArguments, pagingQueue), 0},
    {AT(MapGpuAddressArguments, base), 8},
    {AT(MapGpuAddressArguments, minimum), 16},
    {AT(MapGpuAddressArguments, maximum), 24},
    {AT(MapGpuAddressArguments, allocation), 32},
    {AT(MapGpuAddressArguments, offsetInPages), 40},
    {AT(MapGpuAddressArguments, sizeInPages), 48},
    {AT(MapGpuAddressArguments, protection), 56},
    {AT(MapGpuAddressArguments, driverProtection), 64},
    {AT(MapGpuAddressArguments, address), 88},
    {AT(MapGpuAddressArguments, pagingFenceValue), 96},
    {SIZE(ReserveGpuAddressArguments), 72},  // D3DDDI_RESERVEGPUVIRTUALADDRESS
    {AT(ReserveGpuAddressArguments, pagingQueue), 0},
    {AT(ReserveGpuAddressArguments, base), 8},
    {AT(ReserveGpuAddressArguments, minimum), 16},
    {AT(ReserveGpuAddressArguments, maximum), 24},
    {AT(ReserveGpuAddressArguments, size), 32},
    {AT(ReserveGpuAddressArguments, reservationType), 40},
    {AT(ReserveGpuAddressArguments, driverProtection), 48},
    {AT(ReserveGpuAddressArguments, address), 56},
    {AT(ReserveGpuAddressArguments, pagingFenceValue), 64},
    {SIZE(FreeGpuAddressArguments), 16},  // D3DDDICB_FREEGPUVIRTUALADDRESS
    {AT(FreeGpuAddressArguments, address), 0},
    {AT(FreeGpuAddressArguments, size), 8},
    {SIZE(GpuAddressOperation), 64},  // D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION
    {AT(GpuAddressOperation, kind), 0},
    {AT(GpuAddressOperation, address), 8},
    {AT(GpuAddressOperation, size), 16},
    {AT(GpuAddressOperation, target), 24},
    {AT(GpuAddressOperation, allocationOffset), 32},
    {AT(GpuAddressOperation, allocationSize), 40},
    {SIZE(UpdateGpuAddressArguments), 56},  // D3DDDICB_UPDATEGPUVIRTUALADDRESS
    {AT(UpdateGpuAddressArguments, context), 0},
    {AT(UpdateGpuAddressArguments, fence), 8},
    {AT(UpdateGpuAddressArguments, count), 12},
    {AT(UpdateGpuAddressArguments, operations), 16},
    {AT(UpdateGpuAddressArguments, fenceValue), 40},
    {AT(UpdateGpuAddressArguments, flags), 48},
    {SIZE(CreateFenceArguments), 88},  // D3DDDICB_CREATESYNCHRONIZATIONOBJECT2
    {AT(CreateFenceArguments, type), 0},
    {AT(CreateFenceArguments, flags), 4},
    {AT(CreateFenceArguments, initialValue), 8},
    {AT(CreateFenceArguments, value), 16},
    {AT(CreateFenceArguments, gpuAddress), 24},
    {AT(CreateFenceArguments, fence), 80},
    {SIZE(DestroyFenceArguments), 4},  // D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT
    {AT(DestroyFenceArguments, fence), 0},
    {SIZE(WaitFromCpuArguments), 40},  // D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU
    {AT(WaitFromCpuArguments, count), 0},
    {AT(WaitFromCpuArguments, fences), 8},
    {AT(WaitFromCpuArguments, values), 16},
    {AT(WaitFromCpuArguments, event), 24},
    {AT(WaitFromCpuArguments, flags), 32},
    {SIZE(WaitFromGpuArguments), 88},  // D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMGPU
    {AT(WaitFromGpuArguments, context), 0},
    {AT(WaitFromGpuArguments, count), 8},
    {AT(WaitFromGpuArguments, fences), 16},
    {AT(WaitFromGpuArguments, values), 24},
    {SIZE(SignalFromGpuArguments), 96},  // D3DDDICB_SIGNALSYNCHRONIZATIONOBJECTFROMGPU2
    {AT(SignalFromGpuArguments, count), 0},
    {AT(SignalFromGpuArguments, fences), 8},
    {AT(SignalFromGpuArguments, flags), 16},
    {AT(SignalFromGpuArguments, contextCount), 20},
    {AT(SignalFromGpuArguments, contexts), 24},
    {AT(SignalFromGpuArguments, values), 32},
    {SIZE(CreatePagingQueueArguments), 32},  // D3DDDICB_CREATEPAGINGQUEUE
    {AT(CreatePagingQueueArguments, priority), 0},
    {AT(CreatePagingQueueArguments, pagingQueue), 4},
    {AT(CreatePagingQueueArguments, fence), 8},
    {AT(CreatePagingQueueArguments, fenceValue), 16},
    {AT(CreatePagingQueueArguments, physicalAdapter), 24},
    {SIZE(DestroyPagingQueueArguments), 4},  // D3DDDI_DESTROYPAGINGQUEUE
    {AT(DestroyPagingQueueArguments, pagingQueue), 0},
    {SIZE(CreateContextArguments), 40},  // D3DDDICB_CREATECONTEXTVIRTUAL
    {AT(CreateContextArguments, node), 0},
    {AT(CreateContextArguments, engineAffinity), 4},
    {AT(CreateContextArguments, flags), 8},
    {AT(CreateContextArguments, privateData), 16},
    {AT(CreateContextArguments, privateDataSize), 24},
    {AT(CreateContextArguments, context), 32},
    {SIZE(DestroyContextArguments), 8},  // D3DDDICB_DESTROYCONTEXT
    {AT(DestroyContextArguments, context), 0},
    {SIZE(CreateHardwareQueueArguments), 56},  // D3DDDICB_CREATEHWQUEUE
    {AT(CreateHardwareQueueArguments, context), 0},
    {AT(CreateHardwareQueueArguments, flags), 8},
    {AT(CreateHardwareQueueArguments, privateDataSize), 12},
    {AT(CreateHardwareQueueArguments, privateData), 16},
    {AT(CreateHardwareQueueArguments, queue), 24},
    {AT(CreateHardwareQueueArguments, progressFence), 32},
    {AT(CreateHardwareQueueArguments, progressValue), 40},
    {AT(CreateHardwareQueueArguments, progressGpuAddress), 48},
    {SIZE(SubmitArguments), 712},  // D3DDDICB_SUBMITCOMMAND
    {AT(SubmitArguments, address), 0},
    {AT(SubmitArguments, length), 8},
    {AT(SubmitArguments, flags), 12},
    {AT(SubmitArguments, contextCount), 16},
    {AT(SubmitArguments, contexts), 24},
    {AT(SubmitArguments, privateData), 536},
    {AT(SubmitArguments, privateDataSize), 544},
    {AT(SubmitArguments, markers.mode), 616},
    {AT(SubmitArguments, markers.sequence), 620},
    {AT(SubmitArguments, markers.firstMarkerOrListCount), 624},
    {AT(SubmitArguments, markers.markerCount), 628},
    {AT(SubmitArguments, markers.markersOrLists), 648},
    {AT(SubmitArguments, markers.allocationCount), 684},
    {AT(SubmitArguments, markers.allocations), 688},
    {AT(SubmitArguments, syncToken), 696},
    {SIZE(HardwareSubmitArguments), 64},  // D3DDDICB_SUBMITCOMMANDTOHWQUEUE
    {AT(HardwareSubmitArguments, queue), 0},
    {AT(HardwareSubmitArguments, progressValue), 8},
    {AT(HardwareSubmitArguments, address), 16},
    {AT(HardwareSubmitArguments, length), 24},
    {AT(HardwareSubmitArguments, privateDataSize), 32},
    {AT(HardwareSubmitArguments, privateData), 40},
    {SIZE(HardwareMarkerArguments), 120},  // D3DDDICB_SUBMITHISTORYSEQUENCE
    {AT(HardwareMarkerArguments, queue), 0},
    {AT(HardwareMarkerArguments, progressValue), 8},
    {AT(HardwareMarkerArguments, chunkCount), 16},
    {AT(HardwareMarkerArguments, chunks), 24},
    {AT(HardwareMarkerArguments, chunkSizes), 32},
    {AT(HardwareMarkerArguments, precisionBits), 40},
    {AT(HardwareMarkerArguments, mode), 44},
    {AT(HardwareMarkerArguments, sequence), 48},
    {AT(HardwareMarkerArguments, firstMarkerOrListCount), 52},
    {AT(HardwareMarkerArguments, markerCount), 56},
    {AT(HardwareMarkerArguments, markersOrLists), 72},
    {AT(HardwareMarkerArguments, timestampStride), 104},
    {AT(HardwareMarkerArguments, completionFence), 108},
    {AT(HardwareMarkerArguments, completionValue), 112},
    {SIZE(HardwareWaitArguments), 32},  // D3DDDICB_SUBMITWAITFORSYNCOBJECTSTOHWQUEUE
    {AT(HardwareWaitArguments, queue), 0},
    {AT(HardwareWaitArguments, count), 8},
    {AT(HardwareWaitArguments, fences), 16},
    {AT(HardwareWaitArguments, values), 24},
    {SIZE(HardwareSignalArguments), 40},  // D3DDDICB_SUBMITSIGNALSYNCOBJECTSTOHWQUEUE
    {AT(HardwareSignalArguments, flags), 0},
    {AT(HardwareSignalArguments, queueCount), 4},
    {AT(HardwareSignalArguments, queues), 8},
    {AT(HardwareSignalArguments, count), 16},
    {AT(HardwareSignalArguments, fences), 24},
    {AT(HardwareSignalArguments, values), 32},
    {SIZE(EscapeArguments), 40},  // D3DDDICB_ESCAPE
    {AT(EscapeArguments, device), 0},
    {AT(EscapeArguments, flags), 8},
    {AT(EscapeArguments, data), 16},
    {AT(EscapeArguments, size), 24},
    {AT(EscapeArguments, context), 32},
    {SIZE(UpdateAllocationPropertyArguments), 40},  // D3DDDI_UPDATEALLOCPROPERTY
    {AT(UpdateAllocationPropertyArguments, pagingQueue), 0},
    {AT(UpdateAllocationPropertyArguments, allocation), 4},
    {AT(UpdateAllocationPropertyArguments, supportedSegments), 8},
    {AT(UpdateAllocationPropertyArguments, preferredSegment), 12},
    {AT(UpdateAllocationPropertyArguments, flags), 16},
    {AT(UpdateAllocationPropertyArguments, pagingFenceValue), 24},
    {AT(UpdateAllocationPropertyArguments, properties), 32},
    {SIZE(SetDisplayModeArguments), 8},  // D3DDDICB_SETDISPLAYMODE
    {AT(SetDisplayModeArguments, allocation), 0},
    {AT(SetDisplayModeArguments, formatAttribute), 4},
    {SIZE(RegistryQuery), 552},  // D3DDDI_QUERYREGISTRY_INFO
    {AT(RegistryQuery, type), 0},
    {AT(RegistryQuery, flags), 4},
    {AT(RegistryQuery, name), 8},
    {AT(RegistryQuery, valueType), 528},
    {AT(RegistryQuery, status), 540},
    {AT(RegistryQuery, value), 544},
    {SIZE(QueryAdapterInfoArguments), 24},  // D3DDDICB_QUERYADAPTERINFO2
    {AT(QueryAdapterInfoArguments, type), 0},
    {AT(QueryAdapterInfoArguments, record), 8},
    {AT(QueryAdapterInfoArguments, recordSize), 16},
    {SIZE(ShaderCacheCallbacks), 16},  // D3D12DDI_SHADERCACHE_CALLBACKS_0021
    {AT(ShaderCacheCallbacks, Find), 0},
    {AT(ShaderCacheCallbacks, Store), 8},
    {SIZE(ListMarkers), 24},  // D3DDDI_BATCHEDMARKERDATA
    {AT(ListMarkers, runtimeList), 0},
    {AT(ListMarkers, firstMarker), 8},
    {AT(ListMarkers, count), 12},
    {AT(ListMarkers, markers), 16},
};

TEST(RecordPlacesTest, OfCallbacksMatchThePlatform) {
    ExpectPlaces(CallbacksTables);
    ExpectPlaces(CallbacksDocumented);
}

}  // namespace
}  // namespace ddi
