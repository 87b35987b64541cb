#pragma once

#include "core/device.h"
#include "ddi/command_list.h"

// The device-core entries for command lists and for the memory that they record into.

namespace BRIVO {

HRESULT CreateCommandList(Device& device, const ddi::CreateCommandListArguments* arguments,
                          HandleRecord* handle, u64 runtimeHandle);
HRESULT CreateCommandList_v2(Device& device, const ddi::OlderCreateCommandListArguments* arguments);
void DestroyCommandList(Device& device, HandleRecord* handle);

void CreateCommandAllocator(Device& device, const void* arguments, HandleRecord* handle);
void CreateCommandAllocator_v2(Device& device, const ddi::OlderCreateCommandAllocatorArguments* arguments);
void DestroyCommandAllocator(Device& device, HandleRecord* handle);
void ResetCommandAllocator(Device& device, HandleRecord* handle);
// The older form knows no device.
void ResetCommandAllocator_v2(HandleRecord* handle);

void CreateCommandPool(Device& device, const void* arguments, HandleRecord* handle);
void DestroyCommandPool(Device& device, HandleRecord* handle);
void SetObjectTargetPool(Device& device, HandleRecord* pool, HandleRecord* allocator);

}  // namespace BRIVO
