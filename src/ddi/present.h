#pragma once

#include <cstddef>

#include "base/handle.h"

// The runtime presents by itself. It only asks the driver for the allocations, and for the contexts or
// hardware queues.

namespace ddi {

using BRIVO::HandleRecord;

struct PresentSource {
    const HandleRecord* resource;
    u32 subresource;
};
static_assert(sizeof(PresentSource) == 16);

struct PresentDescription {
    const PresentSource* sources;
    u32 sourceCount;
    const HandleRecord* destination;  // may be null
    u32 destinationSubresource;
    u32 flags;
    u32 flipInterval;
    u32 presentSource;
    const void* dirtyRects;
    u32 dirtyRectCount;
    u32 privateDataSize;
    const void* privateData;
    u32 optimizesForComposition;
};
static_assert(sizeof(PresentDescription) == 72);

// The arrays have an element for each GPU of a linked adapter.
struct PresentOutput {
    static constexpr std::size_t MaxGpus = 65;
    u32 sourceAllocations[MaxGpus];
    u32 destinationAllocations[MaxGpus];
    u32 addedGpuWork;
    u32 backBufferMultiplicity;
    u32 overridesSyncInterval;
    u32 syncInterval;
};
static_assert(sizeof(PresentOutput) == 536);

struct PresentContexts {
    u64 context;
    u32 furtherContextCount;
    u64 furtherContexts[64];
};
static_assert(sizeof(PresentContexts) == 528);

struct PresentHardwareQueues {
    u32 count;
    u64 queues[PresentOutput::MaxGpus];
};
static_assert(sizeof(PresentHardwareQueues) == 528);

// Up to interface 10
struct OldestPresentOutput {
    u32 sourceAllocation;
    u32 destinationAllocation;
    u64 context;
    u32 furtherContextCount;
    u64 furtherContexts[64];
    u32 furtherSourceAllocations[64];
    u32 furtherDestinationAllocations[64];
    u32 addedGpuWork;
    u32 backBufferMultiplicity;
};
static_assert(sizeof(OldestPresentOutput) == 1056 && offsetof(OldestPresentOutput, addedGpuWork) == 1048);

// Up to interface 40
struct OlderPresentOutput {
    OldestPresentOutput start;
    u32 overridesSyncInterval;
    u32 syncInterval;
};
static_assert(sizeof(OlderPresentOutput) == 1064);

}  // namespace ddi
