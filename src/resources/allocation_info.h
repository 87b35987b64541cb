#pragma once

#include "ddi/resources.h"

namespace BRIVO {

struct Device;

// The control panel's choice for multisampled resources. 0 leaves a resource as it is.
u32 ForcedSampleCount(const Device& device, u32 sampleCount);

// An application may ask for a mip count that the runtime does not know of: see ExtensionFunction::MipCount.
// The request keeps waiting on this thread for the creation.
void OverrideMipCount(ddi::ResourceDescription& description);

// The runtime's question how much memory a resource takes. What changes in a device's life is read when it is
// put, so that it has the same answer at any time.
struct AllocationQuestion {
    AllocationQuestion(const Device& device, const ddi::ResourceDescription& description,
                       u64 alignmentRestriction);

    ddi::ResourceDescription description;
    u64 alignmentRestriction;  // alignments stay below it, unless it is 0
    bool mayLoseSamples;       // the resource may be created with a single sample
};

// Never less than a creation lays out.
ddi::ResourceAllocationInfo ReportAllocation(const Device& device, const AllocationQuestion& question,
                                             bool isForDisplay = false);

}  // namespace BRIVO
