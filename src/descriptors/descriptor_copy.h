#pragma once

#include "core/video_forwarding.h"

// The device-core entries that copy descriptors. Each needs the heap type, which decides their size.

namespace BRIVO {

void CopyDescriptorsSimple(Device& device, u32 count, u64 destination, u64 source, u32 heapType);

// Fills the destination ranges from the source ranges, one after the other. Without a list of sizes every
// range is one descriptor. The video module is told only of calls that copy something.
void CopyDescriptors(Device& device, VideoSlot video, u32 destinationCount, const u64* destinationStarts,
                     const u32* destinationSizes, u32 sourceCount, const u64* sourceStarts,
                     const u32* sourceSizes, u32 heapType);

}  // namespace BRIVO
