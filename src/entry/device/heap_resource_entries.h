#pragma once

#include "core/video_forwarding.h"
#include "ddi/resources.h"

// The device-core entries that make, open and destroy heaps and resources.

namespace BRIVO {

ddi::HeapAndResourceSizes CalcPrivateHeapAndResourceSizes(Device& device, VideoSlot video,
                                                          const ddi::HeapDescription* heap,
                                                          const ddi::ResourceDescription* resource,
                                                          u64 protectedSession);
ddi::HeapAndResourceSizes CalcPrivateHeapAndResourceSizes_v3(Device& device, const ddi::HeapDescription* heap,
                                                             const ddi::ResourceDescription* resource);
void CreateHeapAndResource(Device& device, VideoSlot video, const ddi::HeapDescription* heapDescription,
                           HandleRecord* heap, u64 runtimeResource,
                           ddi::CastableResourceDescription* description, const ddi::ClearValue* clearValue,
                           u64 protectedSession, HandleRecord* resource);
void CreateHeapAndResource_v3(Device& device, VideoSlot video, const ddi::HeapDescription* heapDescription,
                              HandleRecord* heap, u64 runtimeResource, ddi::ResourceDescription* description,
                              const ddi::ClearValue* clearValue, u64 protectedSession,
                              HandleRecord* resource);
void CreateHeapAndResource_v4(Device& device, const ddi::HeapDescription* heapDescription, HandleRecord* heap,
                              u64 runtimeResource, ddi::ResourceDescription* description,
                              const ddi::ClearValue* clearValue, HandleRecord* resource);
void DestroyHeapAndResource(Device& device, HandleRecord* heap, HandleRecord* resource);

ddi::HeapAndResourceSizes CalcPrivateOpenedHeapAndResourceSizes(
    Device& device, VideoSlot video, const ddi::OpenHeapAndResourceArguments* arguments,
    u64 protectedSession);
ddi::HeapAndResourceSizes CalcPrivateOpenedHeapAndResourceSizes_v2(
    Device& device, VideoSlot video, const ddi::OpenHeapAndResourceArguments* arguments);
void OpenHeapAndResource(Device& device, const ddi::OpenHeapAndResourceArguments* arguments,
                         HandleRecord* heap, u64 runtimeResource, u64 protectedSession,
                         HandleRecord* resource);
void OpenHeapAndResource_v2(Device& device, const ddi::OpenHeapAndResourceArguments* arguments,
                            HandleRecord* heap, u64 runtimeResource, HandleRecord* resource);

}  // namespace BRIVO
