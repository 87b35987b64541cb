#pragma once

#include "ddi/rect.h"

namespace BRIVO {

class CommandList;
class Resource;

// The view is read through the CPU descriptor; the GPU descriptor is not used.
void ClearUnorderedAccessViewUint(CommandList& list, u64 gpuDescriptor, u64 cpuDescriptor, Resource& resource,
                                  const u32* values, u32 rectCount, const ddi::Rect* rects);
// Raw buffers and R32_UINT views are filled with the bits of the first value.
void ClearUnorderedAccessViewFloat(CommandList& list, u64 gpuDescriptor, u64 cpuDescriptor,
                                   Resource& resource, const f32* values, u32 rectCount,
                                   const ddi::Rect* rects);

}  // namespace BRIVO
