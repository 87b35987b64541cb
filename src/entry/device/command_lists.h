#pragma once

#include "cmdlist/command_allocator.h"
#include "core/video_forwarding.h"
#include "ddi/command_list.h"

// The device-core entries for command lists and for the memory that they record into.

namespace BRIVO {

HRESULT CreateCommandList(Device& device, VideoSlot video, const ddi::CreateCommandListArguments* arguments,
                          HandleRecord* handle, u64 runtimeHandle);
HRESULT CreateCommandList_v2(Device& device, VideoSlot video,
                             const ddi::OlderCreateCommandListArguments* arguments);
void DestroyCommandList(Device& device, VideoSlot video, HandleRecord* handle);

void CreateCommandAllocator(Device& device, const void* arguments, HandleRecord* handle);
void CreateCommandAllocator_v2(Device& device, const ddi::OlderCreateCommandAllocatorArguments* arguments);
void ResetCommandAllocator(Device& device, CommandAllocator& allocator);
// The older form has no device argument.
void ResetCommandAllocator_v2(HandleRecord* handle);

void CreateCommandPool(Device& device, const void* arguments, HandleRecord* handle);
void SetObjectTargetPool(Device& device, CommandPool& pool, CommandAllocator& allocator);

}  // namespace BRIVO
