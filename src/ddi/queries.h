#pragma once

#include "base/types.h"

namespace ddi {

enum class QueryHeapType : u32 {
    Occlusion,
    Timestamp,
    PipelineStatistics,
    StreamOutputStatistics,
    VideoDecodeStatistics,
    CopyQueueTimestamp,
    PipelineStatistics1 = 7,
};

struct QueryHeapDescription {
    QueryHeapType type;
    u32 count;
    u32 nodeMask;
};
static_assert(sizeof(QueryHeapDescription) == 12);

enum class QueryType : u32 {
    Occlusion,
    BinaryOcclusion,
    Timestamp,
    PipelineStatistics,
    StreamOutputStatistics0,
    StreamOutputStatistics1,
    StreamOutputStatistics2,
    StreamOutputStatistics3,
    VideoDecodeStatistics,
    PipelineStatistics1 = 10,  // with the counters of amplification and mesh shaders
};

// Which value in the buffer makes the GPU skip the work.
enum class PredicationOperation : u32 { EqualZero, NotEqualZero };

}  // namespace ddi
