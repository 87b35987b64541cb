#pragma once

#include "ddi/descriptors.h"
#include "gpu/memory.h"

namespace BRIVO {

// Bytes from one descriptor to the next. Throws E_INVALIDARG for a type that does not exist.
inline u32 DescriptorSizeForHeapType(u32 heapType) {
    static constexpr u8 DescriptorSizes[ddi::DescriptorHeapType::Count] = {64, 16, 82, 184};
    if (heapType >= std::size(DescriptorSizes)) throw Exception(E_INVALIDARG);
    return DescriptorSizes[heapType];
}

// Memory for descriptors of one type. CPU handles are plain addresses in this memory, to which descriptors
// are written directly.
class DescriptorHeap {
  public:
    DescriptorHeap(const RuntimeMemory& memory, const ddi::DescriptorHeapDescription& description,
                   bool startsWithNullViews);

    u32 Type() const { return description_.type; }  // ddi::DescriptorHeapType
    // Whether the GPU itself reads the heap. The runtime makes such heaps resident. Other heaps are read only
    // by the driver.
    bool IsGpuVisible() const {
        return (description_.flags & ddi::DescriptorHeapDescription::GpuVisible) != 0;
    }
    // The memory of the heap. In a heap of views, null surface states lie before the first view. If the GPU
    // reads the heap, its GPU address is absolute for views, and an offset from the dynamic-state base for
    // samplers.
    const InternalBuffer& Storage() const { return *storage_; }

    // The runtime's handles of the first descriptor. The CPU handle is 0 if the heap is not CPU-visible.
    u64 CpuStart() const;
    // For views, the low 32 bits are the offset in the storage. For samplers, the handle is the offset from
    // the dynamic-state base.
    u64 GpuStart() const;

  private:
    const ddi::DescriptorHeapDescription description_;
    const InternalBufferOwner storage_;
};

}  // namespace BRIVO
