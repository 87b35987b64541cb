#pragma once

#include <cstddef>

#include "base/handle.h"

// The runtime presents by itself. It asks the driver which allocations that takes, and on which context.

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
};

// An element for each GPU of a linked adapter.
struct PresentOutput {
    static constexpr std::size_t MostGpus = 65;
    u32 sourceAllocations[MostGpus];
    u32 destinationAllocations[MostGpus];
    u32 hasResolved[MostGpus];
};

struct PresentContexts {
    u64 context;
    u32 furtherContextCount;
};

struct PresentHardwareQueues {
    u32 count;
    u64 queue;
};

// Up to interface 10
struct OldestPresentOutput {
    u32 sourceAllocation;
    u32 destinationAllocation;
    u64 context;
    u32 furtherContextCount;
    u8 reserved[1028];
    u32 hasResolved;
    u32 reservedAtEnd;
};
static_assert(sizeof(OldestPresentOutput) == 1056 && offsetof(OldestPresentOutput, hasResolved) == 1048);

// Up to interface 40
struct OlderPresentOutput {
    OldestPresentOutput start;
    u64 reserved;
};
static_assert(sizeof(OlderPresentOutput) == 1064);

}  // namespace ddi
