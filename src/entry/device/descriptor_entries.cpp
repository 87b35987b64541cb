#include "entry/device/descriptor_entries.h"

#include "core/adapter.h"
#include "descriptors/descriptor_heap.h"

namespace BRIVO {

void CreateDescriptorHeap(Device& device, const ddi::DescriptorHeapDescription* description,
                          HandleRecord* handle) {
    CreateThroughRecord<DescriptorHeap>(handle, device.memory, *Require(description),
                                        device.adapter.profile.NullDescriptorInit);
}

u32 GetDescriptorSizeInBytes(Device&, u32 heapType) {
    return DescriptorSizeForHeapType(heapType);
}

u64 GetCpuDescriptorHandleForHeapStart(Device&, const DescriptorHeap& heap) {
    return heap.CpuStart();
}

u64 GetGpuDescriptorHandleForHeapStart(Device&, const DescriptorHeap& heap) {
    return heap.GpuStart();
}

}  // namespace BRIVO
