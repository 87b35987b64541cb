#pragma once

#include "ddi/resources.h"

namespace BRIVO {

struct Device;

// The sample count that the control panel forces on a resource with `sampleCount` samples; 0 if none.
u32 ForcedSampleCount(const Device& device, u32 sampleCount);

// Applies the mip count that an application has requested from the driver (ExtensionFunction::MipCount). The
// request stays pending on this thread, for the creation of the resource.
void OverrideMipCount(ddi::ResourceDescription& description);

// The runtime's question how much memory a resource takes, with the settings that the size depends on. A
// resource keeps it, and so reports the same size for its whole life.
struct AllocationQuestion {
    AllocationQuestion(const Device& device, const ddi::ResourceDescription& description,
                       u64 alignmentRestriction);

    ddi::ResourceDescription description;
    u64 alignmentRestriction;  // the largest alignment to report; 0 for no limit
    bool mayLoseSamples;       // the resource may be created with a single sample
};

// Reports at least as much memory as the creation will need.
ddi::ResourceAllocationInfo ReportAllocation(const Device& device, const AllocationQuestion& question,
                                             bool isForDisplay = false);

}  // namespace BRIVO
