#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"

// The device-core entries for descriptor heaps.

namespace BRIVO {

void CreateDescriptorHeap(Device& device, const ddi::DescriptorHeapDescription* description,
                          HandleRecord* handle);
void DestroyDescriptorHeap(Device& device, HandleRecord* handle);

u32 GetDescriptorSizeInBytes(Device& device, u32 heapType);
u64 GetCpuDescriptorHandleForHeapStart(Device& device, HandleRecord* heap);
u64 GetGpuDescriptorHandleForHeapStart(Device& device, HandleRecord* heap);

}  // namespace BRIVO
