#pragma once

#include "ddi/rect.h"

namespace BRIVO {

class CommandList;
class Resource;

// The view is read from the processor's descriptor; the GPU's is not needed.
void ClearUnorderedAccessViewUint(CommandList& list, u64 gpuDescriptor, u64 cpuDescriptor, Resource& resource,
                                  const u32* values, u32 rectCount, const ddi::Rect* rects);
// Views of raw or unsigned dwords get the bits of the first value.
void ClearUnorderedAccessViewFloat(CommandList& list, u64 gpuDescriptor, u64 cpuDescriptor,
                                   Resource& resource, const f32* values, u32 rectCount,
                                   const ddi::Rect* rects);

}  // namespace BRIVO
