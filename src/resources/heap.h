#pragma once

#include <atomic>

#include "resources/extension_heap.h"
#include "resources/resource.h"

namespace BRIVO {

// The object behind a heap handle: an allocation from the runtime, mapped at one GPU address. A heap for
// extension requests has process memory instead (see ExtensionHeap).
class Heap {
  public:
    struct Options {
        u64 runtimeResource = 0;   // the runtime's resource that the allocation belongs to
        bool isExtension = false;  // for requests to the driver
    };

    // With a resource, the heap is made large enough for it, and the resource is placed at the heap's start.
    Heap(Device& device, const ddi::HeapDescription& description, const Options& options, Resource* resource);
    // For the allocation of a resource that another device shares.
    Heap(Device& device, Resource& opened, u64 runtimeResource);
    ~Heap() { FreeMemory(); }
    Heap(const Heap&) = delete;
    Heap& operator=(const Heap&) = delete;

    u32 Allocation() const { return allocation_; }
    u64 GpuAddress() const { return gpuAddress_; }
    siblings::SkmResourceInfo* Layout() const { return layout_.get(); }
    u64 Size() const { return size_; }
    const ExtensionHeap* Extension() const { return extension_.get(); }

    // Returns the memory's address for the processor. It stays mapped until the heap is destroyed.
    u8* MapHeapMemory();
    // Frees the memory before the object is destroyed, and returns the result.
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
    std::atomic<u8*> cpuAddress_ = nullptr;  // several threads may map the heap at once
};

}  // namespace BRIVO
