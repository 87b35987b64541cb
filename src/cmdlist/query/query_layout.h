#pragma once

#include <span>

#include "ddi/queries.h"
#include "gpu/commands/streamer.h"

// What a query keeps in its slot of a query heap: values of 64 bits, those of its begin in the first half and
// those of its end in the second. A timestamp has only an end.

namespace BRIVO {

enum class QueryKind : u8 { None, Occlusion, BinaryOcclusion, Timestamp, Statistics, StreamOutput };

// The registers of pipeline statistics, in the order of the record that applications read.
inline constexpr u32 StatisticsCounters[] = {
    Register::FetchedVertices,    Register::FetchedPrimitives,
    Register::VertexInvocations,  Register::GeometryInvocations,
    Register::GeometryPrimitives, Register::ClipperInvocations,
    Register::ClipperPrimitives,  Register::PixelInvocations,
    Register::HullInvocations,    Register::DomainInvocations,
    Register::ComputeInvocations, Register::NoCounter,  // amplification shaders
    Register::NoCounter,          Register::NoCounter,  // mesh shaders and their primitives
};
inline constexpr u32 StreamCounters[][2] = {
    {Register::PrimitivesWritten(0), Register::StorageNeeded(0)},
    {Register::PrimitivesWritten(1), Register::StorageNeeded(1)},
    {Register::PrimitivesWritten(2), Register::StorageNeeded(2)},
    {Register::PrimitivesWritten(3), Register::StorageNeeded(3)},
};

struct QueryLayout {
    QueryKind kind = QueryKind::None;
    u32 slotBytes = 0;
    std::span<const u32> counters;  // their registers

    constexpr u32 EndOffset() const { return kind == QueryKind::Timestamp ? 0 : slotBytes / 2; }
    // Pipeline statistics store the counter of pixel shaders a second time, after the others.
    constexpr u64 PixelCopyOffset() const { return counters.size() * sizeof(u64); }
    constexpr u64 ResultBytes() const { return (counters.empty() ? 1 : counters.size()) * sizeof(u64); }
};

inline constexpr QueryLayout QueryLayouts[] = {
    {QueryKind::Occlusion, 16, {}},
    {QueryKind::BinaryOcclusion, 16, {}},
    {QueryKind::Timestamp, 8, {}},
    {QueryKind::Statistics, 192, std::span(StatisticsCounters).first(11)},
    {QueryKind::StreamOutput, 32, StreamCounters[0]},
    {QueryKind::StreamOutput, 32, StreamCounters[1]},
    {QueryKind::StreamOutput, 32, StreamCounters[2]},
    {QueryKind::StreamOutput, 32, StreamCounters[3]},
    {QueryKind::None, 64, {}},  // the video module writes these
    {},
    {QueryKind::Statistics, 240, StatisticsCounters},
};
inline constexpr QueryLayout NoQueryLayout;

constexpr const QueryLayout& LayoutOfQuery(ddi::QueryType type) {
    const u32 number = static_cast<u32>(type);
    return number < std::size(QueryLayouts) ? QueryLayouts[number] : NoQueryLayout;
}

// Consecutive queries, and where their results go.
struct QueryRange {
    u64 slots;
    u64 results;
    u32 count;
};

}  // namespace BRIVO
