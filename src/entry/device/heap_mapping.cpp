#include "entry/device/heap_mapping.h"

#include "resources/extension_request.h"
#include "resources/heap.h"

namespace BRIVO {

namespace {

bool IsRegisteredWhenMapped(const Device& device, const Heap& heap) {
    return !device.isLegacy && heap.GpuAddress() != 0;
}

}  // namespace

void MapHeap(Device& device, VideoSlot video, HandleRecord* handle, void** address) {
    Heap& heap = ObjectFromHandle<Heap>(handle);
    u8* const memory = heap.MapHeapMemory();
    *Require(address) = memory;
    if (heap.Extension() != nullptr) return;
    if (IsRegisteredWhenMapped(device, heap))
        device.mappedHeaps.RegisterMappedHeap(heap.GpuAddress(), heap.Size(), memory);
    video.Tell<HRESULT>(handle, address);
}

void UnmapHeap(Device& device, VideoSlot video, HandleRecord* handle) {
    const Heap& heap = ObjectFromHandle<Heap>(handle);
    if (heap.Extension() != nullptr) {
        ProcessExtensionCall(device, heap.Extension()->Pages());
    } else {
        video.Tell<void>(handle);
    }
}

void UnregisterMappedHeap(Device& device, const Heap& heap) {
    if (IsRegisteredWhenMapped(device, heap)) device.mappedHeaps.Remove(heap.GpuAddress());
}

}  // namespace BRIVO
