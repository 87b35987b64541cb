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
    ddi::ResourceDescription* description;  // the driver writes down what it made of it
    const ddi::ClearValue* clearValue;
    u64 protectedSession;
    HandleRecord* resource;
    std::span<const ddi::Format> castableFormats = {};  // of views, beside those of the resource's group
};

// The private memory behind both handles: their records, and the objects of the post-processing passes.
ddi::HeapAndResourceSizes CalcHeapAndResourceSize(const Device& device, const ddi::HeapDescription* heap,
                                                  const ddi::ResourceDescription* resource);

// On a failure both handles stay empty. Answers whether the resource is the driver's alone: a buffer for
// requests to it.
bool CreateHeapAndResourceWorker(Device& device, const HeapAndResource& wanted);

// Takes over what another device shares.
void CreateOpened(Device& device, const ddi::OpenedAllocation& opened, HandleRecord* heap,
                  u64 runtimeResource, u64 protectedSession, HandleRecord* resource);

}  // namespace BRIVO
