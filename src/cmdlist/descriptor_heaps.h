#pragma once

#include <array>

#include "descriptors/descriptor_heap.h"

namespace BRIVO {

class CommandList;

// The heaps that a list has bound, by their type.
using BoundHeaps = std::array<const DescriptorHeap*, ddi::DescriptorHeapType::Count>;

void SetDescriptorHeaps(CommandList& list, u32 count, const HandleRecord* const* heaps);

}  // namespace BRIVO
