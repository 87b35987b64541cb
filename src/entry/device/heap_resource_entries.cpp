#include "entry/device/heap_resource_entries.h"

#include "core/adapter.h"
#include "entry/device/entry.h"
#include "entry/device/heap_mapping.h"
#include "resources/create.h"
#include "resources/heap.h"

namespace BRIVO {

namespace {

// The private memory that the driver requests for an opened heap and an opened resource.
constexpr u64 OpenedHeapSize = 144;
constexpr u64 OpenedResourceSize = 1632;

ddi::HeapAndResourceSizes operator+(const ddi::HeapAndResourceSizes& a, const ddi::HeapAndResourceSizes& b) {
    return {a.heap + b.heap, a.resource + b.resource};
}

void CreateWithVideoModule(Device& device, VideoSlot video, const HeapAndResource& wanted) {
    const bool isOwn = CreateHeapAndResourceWorker(device, wanted);
    if (isOwn) return;
    video.Tell<HRESULT>(wanted.heapDescription, wanted.heap, wanted.runtimeResource, wanted.description,
                        wanted.clearValue, wanted.protectedSession, wanted.resource);
}

}  // namespace

ddi::HeapAndResourceSizes CalcPrivateHeapAndResourceSizes(Device& device, VideoSlot video,
                                                          const ddi::HeapDescription* heap,
                                                          const ddi::ResourceDescription* resource,
                                                          u64 protectedSession) {
    return CalcHeapAndResourceSize(device, heap, resource) +
           video.Ask<ddi::HeapAndResourceSizes>(heap, resource, protectedSession);
}

ddi::HeapAndResourceSizes CalcPrivateHeapAndResourceSizes_v3(Device& device, const ddi::HeapDescription* heap,
                                                             const ddi::ResourceDescription* resource) {
    return CalcHeapAndResourceSize(device, heap, resource);
}

void CreateHeapAndResource(Device& device, VideoSlot video, const ddi::HeapDescription* heapDescription,
                           HandleRecord* heap, u64 runtimeResource,
                           ddi::CastableResourceDescription* description, const ddi::ClearValue* clearValue,
                           u64 protectedSession, HandleRecord* resource) {
    HeapAndResource wanted{heapDescription,  heap,    runtimeResource, description, clearValue,
                           protectedSession, resource};
    if (description != nullptr)
        wanted.castableFormats = {description->castableFormats, description->castableFormatCount};
    CreateWithVideoModule(device, video, wanted);
}

void CreateHeapAndResource_v3(Device& device, VideoSlot video, const ddi::HeapDescription* heapDescription,
                              HandleRecord* heap, u64 runtimeResource, ddi::ResourceDescription* description,
                              const ddi::ClearValue* clearValue, u64 protectedSession,
                              HandleRecord* resource) {
    CreateWithVideoModule(
        device, video,
        {heapDescription, heap, runtimeResource, description, clearValue, protectedSession, resource});
}

void CreateHeapAndResource_v4(Device& device, const ddi::HeapDescription* heapDescription, HandleRecord* heap,
                              u64 runtimeResource, ddi::ResourceDescription* description,
                              const ddi::ClearValue* clearValue, HandleRecord* resource) {
    CreateHeapAndResourceWorker(
        device, {heapDescription, heap, runtimeResource, description, clearValue, 0, resource});
}

// Destroys everything, even if the runtime's callbacks fail because the GPU is gone. Throws the first error.
void DestroyHeapAndResource(Device& device, HandleRecord* heapHandle, HandleRecord* resourceHandle) {
    HRESULT first = S_OK;
    if (resourceHandle != nullptr && resourceHandle->object != nullptr) {
        first = ObjectFromHandle<Resource>(resourceHandle).ReleaseAllocations();
        DestroyThroughRecord<Resource>(resourceHandle);
    }
    if (heapHandle != nullptr && heapHandle->object != nullptr) {
        Heap& heap = ObjectFromHandle<Heap>(heapHandle);
        UnregisterMappedHeap(device, heap);
        const HRESULT result = heap.FreeMemory();
        if (!Failed(first)) first = result;
        DestroyThroughRecord<Heap>(heapHandle);
    }
    ThrowIfFailed(first);
}

ddi::HeapAndResourceSizes CalcPrivateOpenedHeapAndResourceSizes(
    Device&, VideoSlot video, const ddi::OpenHeapAndResourceArguments* arguments, u64 protectedSession) {
    const ddi::HeapAndResourceSizes own = arguments != nullptr
                                              ? ddi::HeapAndResourceSizes{OpenedHeapSize, OpenedResourceSize}
                                              : ddi::HeapAndResourceSizes{};
    return own + video.Ask<ddi::HeapAndResourceSizes>(arguments, protectedSession);
}

ddi::HeapAndResourceSizes CalcPrivateOpenedHeapAndResourceSizes_v2(
    Device& device, VideoSlot video, const ddi::OpenHeapAndResourceArguments* arguments) {
    return CalcPrivateOpenedHeapAndResourceSizes(device, video, arguments, 0);
}

void OpenHeapAndResource(Device& device, const ddi::OpenHeapAndResourceArguments* arguments,
                         HandleRecord* heap, u64 runtimeResource, u64 protectedSession,
                         HandleRecord* resource) {
    if (arguments == nullptr) return;
    CreateOpened(device, *Require(arguments->allocations), heap, runtimeResource, protectedSession, resource);
}

void OpenHeapAndResource_v2(Device& device, const ddi::OpenHeapAndResourceArguments* arguments,
                            HandleRecord* heap, u64 runtimeResource, HandleRecord* resource) {
    OpenHeapAndResource(device, arguments, heap, runtimeResource, 0, resource);
}

}  // namespace BRIVO
