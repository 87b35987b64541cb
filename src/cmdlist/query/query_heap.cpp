#include "cmdlist/query/query_heap.h"

namespace BRIVO {

namespace {

u64 SlotBytesOf(ddi::QueryHeapType type) {
    using Heap = ddi::QueryHeapType;
    using Query = ddi::QueryType;
    constexpr std::pair<Heap, Query> Contents[] = {
        {Heap::Occlusion, Query::Occlusion},
        {Heap::Timestamp, Query::Timestamp},
        {Heap::PipelineStatistics, Query::PipelineStatistics},
        {Heap::StreamOutputStatistics, Query::StreamOutputStatistics0},
        {Heap::VideoDecodeStatistics, Query::VideoDecodeStatistics},
        {Heap::CopyQueueTimestamp, Query::Timestamp},
        {Heap::PipelineStatistics1, Query::PipelineStatistics1},
    };
    for (const auto& [heap, query] : Contents) {
        if (heap == type) return LayoutOfQuery(query).slotBytes;
    }
    return 0;
}

}  // namespace

QueryHeap::QueryHeap(const RuntimeMemory& memory, const ddi::QueryHeapDescription& description)
    : bytes_(SlotBytesOf(description.type) * description.count) {
    if (bytes_ == 0) return;
    memory_ = AllocateInternalBuffer(memory, MemoryKind::Buffer, MemoryUsage::PerformanceCounters, bytes_);
    buffer_ = *memory_;
}

}  // namespace BRIVO
