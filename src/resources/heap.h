#pragma once

#include <atomic>

#include "resources/extension_heap.h"
#include "resources/resource.h"

namespace BRIVO {

// The object behind a heap handle: an allocation of the runtime's under one GPU address. A heap for requests
// to the driver has memory of the process instead.
class Heap {
  public:
    struct Options {
        u64 runtimeResource = 0;   // whose allocation it is in the runtime's books
        bool isExtension = false;  // for requests to the driver
    };

    // With a resource, the heap is made large enough for it and the resource is placed at its start.
    Heap(Device& device, const ddi::HeapDescription& description, const Options& options, Resource* resource);
    // Around the allocation that an opened resource came with.
    Heap(Device& device, Resource& opened, u64 runtimeResource);
    ~Heap() { FreeMemory(); }
    Heap(const Heap&) = delete;
    Heap& operator=(const Heap&) = delete;

    u32 Allocation() const { return allocation_; }
    u64 GpuAddress() const { return gpuAddress_; }
    siblings::SkmResourceInfo* Layout() const { return layout_.get(); }
    u64 Size() const { return size_; }
    const ExtensionHeap* Extension() const { return extension_.get(); }

    // The processor's address of the memory. It stays mapped until the heap goes.
    u8* MapHeapMemory();
    // Gives the memory back before the object goes, and answers how that went.
    HRESULT FreeMemory() noexcept;

  private:
    Heap(Device& device, u64 runtimeResource) : device_(device), runtimeResource_(runtimeResource) {}
    void AllocateMemory(const ddi::HeapDescription& description, Resource* resource);
    void MapOpenedAllocation(const Resource& opened);
    void RequestAllocation(Resource* resource);
    void MapForGpu(u32 allocation, Resource* resource);
    u64 MapGpuAddress(u32 allocation, Resource* resource) const;
    u8* Lock(u32 allocation) const;

    Device& device_;
    const u64 runtimeResource_;
    std::shared_ptr<ExtensionHeap> extension_;
    siblings::OwnedLayout layout_;
    u32 allocation_ = 0;
    u64 gpuAddress_ = 0;
    u64 size_ = 0;
    std::atomic<u8*> cpuAddress_ = nullptr;  // several threads may map the heap for the first time
};

}  // namespace BRIVO
