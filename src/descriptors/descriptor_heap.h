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

// Memory for descriptors of one type. Views and samplers are written straight into it, at CPU handles: plain
// addresses.
class DescriptorHeap {
  public:
    DescriptorHeap(const RuntimeMemory& memory, const ddi::DescriptorHeapDescription& description,
                   bool startsWithNullViews);

    u32 Type() const { return description_.type; }  // ddi::DescriptorHeapType
    // Commands can use it, and it becomes resident; else it only serves copies.
    bool IsGpuVisible() const {
        return (description_.flags & ddi::DescriptorHeapDescription::GpuVisible) != 0;
    }
    // The block behind the heap, null surfaces in front of views included. Its GPU address is a full one for
    // views, and counts from the dynamic-state base for samplers.
    const InternalBuffer& Storage() const { return *storage_; }

    // The runtime's handles of the first descriptor. The CPU handle is 0 where the heap has none.
    u64 CpuStart() const;
    // For views, the low 32 bits are the offset in the storage. For samplers, all of it is the GPU address.
    u64 GpuStart() const;

  private:
    const ddi::DescriptorHeapDescription description_;
    const InternalBufferOwner storage_;
};

}  // namespace BRIVO
