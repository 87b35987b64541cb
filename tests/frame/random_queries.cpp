#include "tests/frame/random_queries.h"

#include <gmock/gmock.h>

#include "tests/target_views.h"

namespace frame_test {

using ddi::ResourceState;

void RandomQueries::Toggle(const sim::CommandList& list, Counts now) {
    Series& series = random_.OneOf(series_);
    if (series.open != 0) return End(list, series, now);
    const u32 first = static_cast<u32>(series.ended.size());
    const bool areMany = series.type == ddi::QueryType::Occlusion && random_.Below(3) == 0;
    series.open = std::min(areMany ? ManyQueries : 1, MaxQueries - first);
    series.atBegin = now;
    for (u32 i = 0; i < series.open; ++i)
        list.Call(slot::BeginQuery, series.heap.Handle(), series.type, first + i);
}

void RandomQueries::EndAll(const sim::CommandList& list, Counts now) {
    for (Series& series : series_) {
        if (series.open != 0) End(list, series, now);
    }
}

void RandomQueries::End(const sim::CommandList& list, Series& series, Counts now) {
    const u32 count = CountToResolve(series, series.open);
    for (; series.open != 0; --series.open) {
        list.Call(slot::EndQuery, series.heap.Handle(), series.type, static_cast<u32>(series.ended.size()));
        series.ended.push_back({now.vertices - series.atBegin.vertices,
                                now.primitives - series.atBegin.primitives,
                                now.groups - series.atBegin.groups});
    }

    enum Statistic : u32 { Vertices, Primitives, ComputeInvocations = 10, Statistics };
    const bool isStatistics = series.type == ddi::QueryType::PipelineStatistics;
    const u32 resultBytes = (isStatistics ? u32{Statistics} : 1) * sizeof(u64);
    u32 offset = Resolve(list, series, count, resultBytes);
    const auto expect = [&](u32 number, u64 value) {
        expected_.push_back({results_.Handle(), offset + number * sizeof(u64), value});
    };
    for (const Counts& counted : std::span(series.ended).last(count)) {
        if (isStatistics) {
            expect(Vertices, counted.vertices);
            expect(Primitives, counted.primitives);
            expect(ComputeInvocations, counted.groups);
        } else {  // each primitive covers one pixel
            expect(0,
                   series.type == ddi::QueryType::Occlusion ? counted.primitives : counted.primitives != 0);
        }
        offset += resultBytes;
    }
}

void RandomQueries::TakeTime(const sim::CommandList& list) {
    const u32 added = random_.Below(3) == 0 ? ManyQueries : 1, count = CountToResolve(times_, added);
    if (times_.ended.size() + added > MaxQueries) return;
    for (u32 i = 0; i < added; ++i) {
        list.Call(slot::EndQuery, times_.heap.Handle(), times_.type, static_cast<u32>(times_.ended.size()));
        times_.ended.push_back({});
    }
    resolvedTimes_.emplace_back(results_.As<u64>() + Resolve(list, times_, count, sizeof(u64)) / sizeof(u64),
                                count);
}

// Returns how many queries to resolve: `least` new ones, and up to two earlier ones again, also of other
// lists.
u32 RandomQueries::CountToResolve(const Series& series, u32 least) {
    return least + std::min(random_.Below(3), static_cast<u32>(series.ended.size()));
}

u32 RandomQueries::Resolve(const sim::CommandList& list, const Series& series, u32 count, u32 resultBytes) {
    const u32 offset = std::exchange(usedBytes_, usedBytes_ + count * resultBytes);
    // Between two resolves, the results may be read as predicates.
    sim::Transition(list, results_, ResourceState::IndirectArgument, ResourceState::CopyDestination);
    list.Call(slot::ResolveQueryData, series.heap.Handle(), series.type,
              static_cast<u32>(series.ended.size()) - count, count, results_.Handle(), offset);
    sim::Transition(list, results_, ResourceState::CopyDestination, ResourceState::IndirectArgument);
    return offset;
}

std::optional<RandomQueries::Result> RandomQueries::SomeResult() {
    return expected_.empty() ? std::nullopt : std::optional(random_.OneOf(expected_));
}

void RandomQueries::Check() {
    for (const auto& [buffer, offset, value] : std::exchange(expected_, {}))
        EXPECT_EQ(base::Load<u64>(results_.As<u8>(), offset), value) << "result at " << offset;
    for (const std::span<const u64> times : std::exchange(resolvedTimes_, {})) {
        EXPECT_NE(times.front(), 0u);
        EXPECT_EQ(std::ranges::adjacent_find(times, std::greater_equal()), times.end())
            << "timestamps do not increase";
    }
    std::fill_n(results_.As<u8>(), std::exchange(usedBytes_, 0), 0);
    for (Series& series : series_) series.ended.clear();
    times_.ended.clear();
}

}  // namespace frame_test
