#pragma once

#include "ddi/resources.h"
#include "entry/device.h"

namespace BRIVO {

// What the runtime asks about the memory of resources.

void CheckResourceAllocationInfo(Device& device, const ddi::ResourceDescription* description,
                                 u32 optimisation, u32 alignmentRestriction, u32 visibleNodes,
                                 ddi::ResourceAllocationInfo* info);
void CheckResourceAllocationInfoV1(Device& device, const ddi::ResourceDescription* description,
                                   u32 optimisation, u32 alignmentRestriction, u32 visibleNodes,
                                   ddi::ResourceAllocationInfoV1* info);

}  // namespace BRIVO
