#include "cmdlist/query/queries.h"

#include "gpu/streamer_commands.h"

namespace BRIVO {

namespace {

[[gnu::always_inline]] inline void EmitDepthCount(CommandBuffer& buffer, const HardwareSwitches& switches,
                                                  u64 address) {
    constexpr u32 Flags = CmdPipeFlush::WriteDepthCount | CmdPipeFlush::DepthStall;
    const u32 flags = switches.timestampsStall ? Flags | CmdPipeFlush::Stall : Flags;
    new (buffer) CmdPipeFlush{.flags = flags, .address = address};
}

void WriteQueryTimestamp(CommandList& list, u64 address) {
    const Device& device = list.device;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    if (device.switches.stallBeforeComputeTimestamp && list.streams.IsSelected(BufferKind::Compute))
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    CmdPipeFlush command = TimestampCommand(device.switches, address);
    if (device.timestampQueriesStall) command.flags |= CmdPipeFlush::Stall;
    new (buffer) CmdPipeFlush(command);
}

void StoreCounters(CommandList& list, const QueryLayout& layout, u64 address) {
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    u64 next = address;
    for (const u32 counter : layout.counters) {
        EmitWideRegisterStore(buffer, counter, next);
        next += sizeof(u64);
    }
}

void StorePipelineStatistics(CommandList& list, const QueryLayout& layout, u64 address) {
    StoreCounters(list, layout, address);
    for (const u32 half : {0, 4}) {
        EmitRegisterStore(list.GetCurrentCommandBuffer(), list.device.switches,
                          Register::PixelInvocations + half, address + layout.PixelCopyOffset() + half);
    }
}

enum class Moment { Begin, End };

[[gnu::always_inline]] inline u64 AddressOfValues(CommandList& list, const QueryHeap& heap,
                                                  const QueryLayout& layout, u32 index, Moment moment) {
    return heap.Use(layout, index, 1, list.state.residency) +
           (moment == Moment::End ? layout.EndOffset() : 0);
}

[[gnu::noinline]] void WriteAnyQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 index,
                                     Moment moment) {
    const QueryLayout& layout = LayoutOfQuery(type);
    if (layout.kind == QueryKind::None) return;
    const u64 address = AddressOfValues(list, heap, layout, index, moment);
    if (layout.kind == QueryKind::Statistics) return StorePipelineStatistics(list, layout, address);
    if (layout.kind == QueryKind::StreamOutput) return StoreCounters(list, layout, address);
    if (layout.kind != QueryKind::Timestamp)
        return EmitDepthCount(list.GetCurrentCommandBuffer(), list.device.switches, address);
    if (moment == Moment::Begin) throw Exception(E_INVALIDARG);
    WriteQueryTimestamp(list, address);
}

// Applications put occlusion queries around single draws, thousands in a frame. So these take a short path
// without function calls.
[[gnu::always_inline]] inline void WriteQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type,
                                              u32 index, Moment moment) {
    if (type > ddi::QueryType::BinaryOcclusion) return WriteAnyQuery(list, heap, type, index, moment);
    const u64 address = AddressOfValues(list, heap, LayoutOfQuery(ddi::QueryType::Occlusion), index, moment);
    CommandBuffer* buffer = list.streams.Selected();
    if (buffer == nullptr || !buffer->HasRoom(sizeof(CmdPipeFlush))) [[unlikely]]
        return WriteAnyQuery(list, heap, type, index, moment);
    EmitDepthCount(*buffer, list.device.switches, address);
}

}  // namespace

void BeginQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 index) {
    WriteQuery(list, heap, type, index, Moment::Begin);
}

void EndQuery(CommandList& list, const QueryHeap& heap, ddi::QueryType type, u32 index) {
    WriteQuery(list, heap, type, index, Moment::End);
}

}  // namespace BRIVO
