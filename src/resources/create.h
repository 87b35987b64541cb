#pragma once

#include <span>

#include "ddi/resources.h"

namespace BRIVO {

struct Device;

// A heap, a resource, or a heap with the resource that lies in it. A resource without a heap is placed in a
// buffer, or reserved.
struct HeapAndResource {
    const ddi::HeapDescription* heapDescription;
    HandleRecord* heap;
    u64 runtimeResource;
    ddi::ResourceDescription* description;  // the driver may change it
    const ddi::ClearValue* clearValue;
    u64 protectedSession;
    HandleRecord* resource;
    // The formats that the application has named for views of the resource.
    std::span<const ddi::Format> castableFormats = {};
};

// The sizes of the private memory for both handles: their records, and the objects of the post-processing
// passes.
ddi::HeapAndResourceSizes CalcHeapAndResourceSize(const Device& device, const ddi::HeapDescription* heap,
                                                  const ddi::ResourceDescription* resource);

// Returns whether the resource is a buffer for requests to the driver. On a failure both handles stay empty.
bool CreateHeapAndResourceWorker(Device& device, const HeapAndResource& wanted);

// Creates a heap and a resource for an allocation that another device shares.
void CreateOpened(Device& device, const ddi::OpenedAllocation& opened, HandleRecord* heap,
                  u64 runtimeResource, u64 protectedSession, HandleRecord* resource);

}  // namespace BRIVO
