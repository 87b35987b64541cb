#pragma once

#include "sim/host/frame/objects.h"
#include "sim/query_heap.h"
#include "tests/random_transfers.h"

namespace frame_test {

// What the application's work has added to the GPU's counters.
struct Counts {
    u64 vertices, primitives, groups;
};

// Queries of occlusion, pipeline statistics and time, which begin, end and are resolved at random.
class RandomQueries {
  public:
    explicit RandomQueries(sim::RandomTransfers& random) : random_(random) {}

    // Begins queries of one type, or ends and resolves them. Sometimes there are so many that the driver
    // resolves them with a kernel.
    void Toggle(const sim::CommandList& list, Counts now);
    void EndAll(const sim::CommandList& list, Counts now);
    void TakeTime(const sim::CommandList& list);
    bool AreStatisticsOpen() const { return series_[0].open != 0; }

    struct Result {
        BRIVO::HandleRecord* buffer;
        u64 offset;
        u64 value;
    };
    // One of the results that have been resolved, for a predicate.
    std::optional<Result> SomeResult();
    // Compares the results when the GPU is done. All queries start anew.
    void Check();

  private:
    static constexpr u32 MaxQueries = 256, ManyQueries = 24, ResultBytes = 0x40000;

    struct Series {
        Series(const sim::Device& device, ddi::QueryHeapType heapType, ddi::QueryType ofType)
            : type(ofType), heap(device, {heapType, MaxQueries}) {}

        const ddi::QueryType type;
        const sim::QueryHeap heap;
        std::vector<Counts> ended;  // what each has counted
        u32 open = 0;               // the number of open queries, which follow the ended ones
        Counts atBegin{};
    };

    void End(const sim::CommandList& list, Series& series, Counts now);
    // Resolves the last `count` queries that have ended, and returns the offset of their results.
    u32 Resolve(const sim::CommandList& list, const Series& series, u32 count, u32 resultBytes);
    u32 CountToResolve(const Series& series, u32 least);

    sim::RandomTransfers& random_;
    const sim::Device& device_ = random_.app.device;
    Series series_[3] = {
        {device_, ddi::QueryHeapType::PipelineStatistics, ddi::QueryType::PipelineStatistics},
        {device_, ddi::QueryHeapType::Occlusion, ddi::QueryType::Occlusion},
        {device_, ddi::QueryHeapType::Occlusion, ddi::QueryType::BinaryOcclusion}};
    Series times_{device_, ddi::QueryHeapType::Timestamp, ddi::QueryType::Timestamp};
    const frame::MappedBuffer results_{device_, ResultBytes};
    u32 usedBytes_ = 0;
    std::vector<Result> expected_;
    std::vector<std::span<const u64>> resolvedTimes_;
};

}  // namespace frame_test
