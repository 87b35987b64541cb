#pragma once

#include "core/device.h"
#include "ddi/descriptors.h"

// The device-core entries for descriptor heaps.

namespace BRIVO {

class DescriptorHeap;

void CreateDescriptorHeap(Device& device, const ddi::DescriptorHeapDescription* description,
                          HandleRecord* handle);

u32 GetDescriptorSizeInBytes(Device& device, u32 heapType);
u64 GetCpuDescriptorHandleForHeapStart(Device& device, const DescriptorHeap& heap);
u64 GetGpuDescriptorHandleForHeapStart(Device& device, const DescriptorHeap& heap);

}  // namespace BRIVO
