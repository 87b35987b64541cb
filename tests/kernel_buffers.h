#pragma once

#include <deque>

#include "tests/compute.h"

namespace sim {

// Buffers of dwords for kernels that a test compiles from source. Each has a raw view in one heap, and a
// further dword on either side that is outside the view.
class KernelBuffers {
  public:
    explicit KernelBuffers(const Device& device) : device_(device), heap(device, 16) {}

    struct Buffer {
        u64 handle;  // of the view, for the GPU
        u64 address;
        std::span<u32> dwords;
        std::vector<u32> Read() const { return {dwords.begin(), dwords.end()}; }
    };
    Buffer Add(const std::vector<u32>& dwords) {
        const u32 index = static_cast<u32>(resources_.size()), count = static_cast<u32>(dwords.size());
        const Resource& resource = resources_.emplace_back(
            device_, DescribeBuffer((count + 2) * sizeof(u32), ddi::ResourceFlags::UnorderedAccess),
            UploadMemory);
        heap.SetBufferToWrite(index, resource, {.first = 1, .count = count});
        u32* first = static_cast<u32*>(resource.Map()) + 1;
        std::ranges::copy(dwords, first);
        return {heap.GpuHandle(index), resource.GpuAddress() + sizeof(u32), {first, count}};
    }
    Buffer AddZeros(u32 count) { return Add(std::vector<u32>(count)); }

  private:
    const Device& device_;
    std::deque<Resource> resources_;

  public:
    const ViewHeap heap;
};

}  // namespace sim
