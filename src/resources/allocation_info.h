#pragma once

#include "ddi/resources.h"

namespace BRIVO {

struct Device;

// The control panel's choice for multisampled resources. 0 leaves a resource as it is.
u32 ForcedSampleCount(const Device& device, u32 sampleCount);

// An application may ask for a mip count that the runtime does not know of: see ExtensionFunction::MipCount.
// The request keeps waiting on this thread for the creation.
void OverrideMipCount(ddi::ResourceDescription& description);

// What the runtime is told of the memory that a resource takes: never less than a creation lays out.
// Alignments stay below the restriction, unless that is 0.
ddi::ResourceAllocationInfo ReportAllocation(const Device& device, ddi::ResourceDescription description,
                                             bool isForDisplay, u64 alignmentRestriction);

}  // namespace BRIVO
