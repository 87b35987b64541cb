#pragma once

#include <map>
#include <mutex>
#include <shared_mutex>
#include <span>

#include "base/types.h"

namespace BRIVO {

// The heaps of a device that are mapped for the CPU, found by any GPU address in them.
class AllocationMap {
  public:
    void RegisterMappedHeap(u64 gpuAddress, u64 size, u8* cpuAddress) {
        std::lock_guard lock(mutex_);
        heaps_[gpuAddress] = {size, cpuAddress};
    }
    void Remove(u64 gpuAddress) {
        std::lock_guard lock(mutex_);
        heaps_.erase(gpuAddress);
    }
    // Returns the CPU's view of the memory from this address to the end of its heap. Empty if the address
    // lies in no mapped heap.
    std::span<u8> FindAllocationByGpuAddress(u64 gpuAddress) const {
        std::shared_lock lock(mutex_);
        auto heap = heaps_.upper_bound(gpuAddress);
        if (heap == heaps_.begin()) return {};
        const auto& [start, memory] = *--heap;
        const u64 offset = gpuAddress - start;
        if (offset >= memory.size) return {};
        return {memory.cpuAddress + offset, memory.size - offset};
    }

  private:
    struct Memory {
        u64 size;
        u8* cpuAddress;
    };
    mutable std::shared_mutex mutex_;
    std::map<u64, Memory> heaps_;  // by the GPU address that they start at
};

}  // namespace BRIVO
