#include "cmdlist/query/resolve_queries.h"

#include "cmdlist/query/query_kernels.h"
#include "cmdlist/transfer/flushes.h"
#include "gpu/streamer_commands.h"

namespace BRIVO {

namespace {

// From this many queries on, a kernel is faster than the command streamer.
constexpr u32 MinQueriesForKernel = 20;

void EmitDifference(CommandBuffer& buffer, u64 begin, u64 end, u64 result) {
    using Alu = CmdAluProgram;
    enum : u32 { Begin, End, Difference };
    EmitWideRegisterLoad(buffer, Register::General(Begin), begin);
    EmitWideRegisterLoad(buffer, Register::General(End), end);
    new (buffer) Alu{.instructions = {Alu::Instruction(Alu::Load, Alu::SourceA, End),
                                      Alu::Instruction(Alu::Load, Alu::SourceB, Begin),
                                      Alu::Instruction(Alu::Subtract),
                                      Alu::Instruction(Alu::Store, Difference, Alu::Accumulator)}};
    EmitWideRegisterStore(buffer, Register::General(Difference), result);
}

// Writes 1 if the two values differ, otherwise 0. The comparison overwrites the predicate, which is then
// restored.
void EmitIsDifferent(CommandBuffer& buffer, const HardwareSwitches& switches, u64 begin, u64 end,
                     u64 result) {
    constexpr u32 Saved = Register::General(3), MaxBytes = 144;
    buffer.MakeRoom(MaxBytes);  // so that no failure keeps the predicate from being restored
    new (buffer) CmdRegisterCopy{.source = Register::PredicateResult, .destination = Saved};
    EmitWideRegisterLoad(buffer, Register::PredicateSource0, end);
    EmitWideRegisterLoad(buffer, Register::PredicateSource1, begin);
    new (buffer) CmdPredicate{CmdPredicate::WhenDifferent};
    new (buffer) CmdMemoryWrite{.destination = result + sizeof(u32), .value = 0};
    EmitRegisterStore(buffer, switches, Register::PredicateResult, result);
    new (buffer) CmdRegisterCopy{.source = Saved, .destination = Register::PredicateResult};
}

void EmitCounterDifferences(CommandList& list, const QueryLayout& layout, u64 slot, u64 result) {
    for (u64 i = 0; i < layout.counters.size(); ++i) {
        const bool takesCopy =
            layout.counters[i] == Register::PixelInvocations && list.state.readsPixelCountCopy;
        const u64 begin = slot + (takesCopy ? layout.PixelCopyOffset() : i * sizeof(u64));
        EmitDifference(list.GetCurrentCommandBuffer(), begin, begin + layout.EndOffset(),
                       result + i * sizeof(u64));
    }
}

// Computes each result from the query's values at its begin and at its end.
void ResolveQueriesByMath(CommandList& list, const QueryLayout& layout, const QueryRange& range) {
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    for (u64 i = 0; i < range.count; ++i) {
        const u64 slot = range.slots + i * layout.slotBytes,
                  result = range.results + i * layout.ResultBytes();
        if (layout.kind == QueryKind::Occlusion) {
            EmitDifference(buffer, slot, slot + layout.EndOffset(), result);
        } else if (layout.kind == QueryKind::BinaryOcclusion) {
            EmitIsDifferent(buffer, list.device.switches, slot, slot + layout.EndOffset(), result);
        } else {
            EmitCounterDifferences(list, layout, slot, result);
        }
    }
}

// Timestamps are copied: the heap holds them in the form that the application reads.
void ResolveQueriesByCopy(CommandBuffer& buffer, const QueryRange& range) {
    for (u64 offset = 0; offset < range.count * sizeof(u64); offset += sizeof(u32))
        new (buffer) CmdMemoryCopy{.destination = range.results + offset, .source = range.slots + offset};
}

}  // namespace

void ResolveQueryData(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 first, u32 count,
                      const Resource& destination, u64 offset) {
    const QueryLayout& layout = LayoutOfQuery(type);
    if (layout.kind == QueryKind::None) return;
    const QueryRange range{heap.Use(layout, first, count, list.state.residency),
                           destination.AddressOfBytes(offset, count * layout.ResultBytes()), count};

    const bool hasKernel = layout.kind == QueryKind::Occlusion || layout.kind == QueryKind::Timestamp;
    constexpr u32 AwaitWrites = CmdPipeFlush::Stall | CmdPipeFlush::PipelineFlush;
    CommandBuffer& buffer = list.GetPipelinedCommandBuffer();
    new (buffer) CmdPipeFlush{.flags = hasKernel ? AwaitWrites : u32{CmdPipeFlush::WriteFlush}};
    if (hasKernel && count >= MinQueriesForKernel) {
        EmitDataCacheFlush(buffer);  // the cache holds old values if a kernel has read slots next to these
        return RecordQueryResolveKernel(list, layout.kind, range);
    }
    if (layout.kind == QueryKind::Timestamp)
        return ResolveQueriesByCopy(list.GetCurrentCommandBuffer(), range);
    ResolveQueriesByMath(list, layout, range);
}

}  // namespace BRIVO
