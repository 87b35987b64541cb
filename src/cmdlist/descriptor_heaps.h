#pragma once

#include <array>

#include "descriptors/descriptor_heap.h"

namespace BRIVO {

class CommandList;

// The heaps that a list has bound, by their type.
using BoundHeaps = std::array<const DescriptorHeap*, ddi::DescriptorHeapType::Count>;

// The canonical GPU address of the bound view heap, as shaders need it. 0 if none is bound.
inline u64 ViewHeapAddress(const BoundHeaps& heaps) {
    const DescriptorHeap* views = heaps[ddi::DescriptorHeapType::Views];
    return views != nullptr ? base::CanonicalAddress(views->Storage().gpuAddress) : 0;
}

void SetDescriptorHeaps(CommandList& list, u32 count, const HandleRecord* const* heaps);
void BindDescriptorHeaps(CommandList& list, const BoundHeaps& bound);

}  // namespace BRIVO
