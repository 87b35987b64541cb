#pragma once

#include "ddi/resources.h"
#include "sim/device.h"

namespace sim {

// Memory that only the GPU can access, and memory that the processor writes for the GPU.
inline constexpr ddi::HeapDescription GpuMemory{.memoryPool = 1};
inline constexpr ddi::HeapDescription UploadMemory{.cpuPageProperty = ddi::HeapDescription::WriteCombined};

ddi::ResourceDescription DescribeBuffer(u64 size, u32 flags = 0);
ddi::ResourceDescription DescribeTexture(ddi::Format format, u32 width, u32 height, u32 flags = 0);

// A heap, a resource, or a resource in a heap of its own, as the runtime makes them for an application.
class Resource {
  public:
    // A heap without a size gets the size that the driver reports for the resource. Views may have the
    // castable formats, in addition to those of the resource's own format group.
    Resource(const Device& device, const ddi::ResourceDescription& description,
             const ddi::HeapDescription& heap = GpuMemory, const ddi::ClearValue* clearValue = nullptr,
             std::vector<ddi::Format> castableFormats = {});
    // Places the resource in a heap. `buffer` is the buffer that spans this heap.
    Resource(const Device& device, ddi::ResourceDescription description, const Resource& buffer, u64 offset,
             const ddi::ClearValue* clearValue = nullptr);
    struct Reserved {};
    Resource(const Device& device, const ddi::ResourceDescription& description, Reserved);
    struct HeapOnly {};
    Resource(const Device& device, const ddi::HeapDescription& heap, HeapOnly);
    // Opens a resource of another device. It gets a new allocation handle for the same memory.
    Resource(const Device& device, const Resource& shared);
    ~Resource();
    Resource(const Resource&) = delete;
    Resource& operator=(const Resource&) = delete;

    HRESULT Result() const { return result_; }
    BRIVO::HandleRecord* Handle() const { return resource_.Handle(); }
    BRIVO::HandleRecord* Heap() const { return hasHeap_ ? heap_.Handle() : nullptr; }
    const ddi::ResourceDescription& Description() const { return description_; }  // as the driver left it
    const std::vector<ddi::Format>& CastableFormats() const { return castableFormats_; }
    u64 GpuAddress() const;
    ddi::ResourceAllocationInfo AllocationInfo() const;

    // Returns the processor's address of the heap's memory, or null if the driver refuses.
    void* Map() const;
    void Unmap() const;
    // Destroys the heap and the resource early; the destructor then has nothing left to do.
    void Destroy();

  private:
    Resource(const Device& device, const ddi::ResourceDescription* description,
             const ddi::HeapDescription* heap, std::vector<ddi::Format> castableFormats = {});
    void Create(const ddi::HeapDescription* heap, const ddi::ClearValue* clearValue);

    const Device& device_;
    std::vector<ddi::Format> castableFormats_;
    ddi::CastableResourceDescription description_{};
    bool hasResource_;
    bool hasHeap_;
    u64 runtimeResource_;
    u64 size_ = 0;
    ddi::HeapAndResourceSizes sizes_;
    PrivateMemory heap_;
    PrivateMemory resource_;
    HRESULT result_ = S_OK;
};

}  // namespace sim
