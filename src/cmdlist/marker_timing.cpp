#include "cmdlist/marker_timing.h"

#include "cmdlist/command_list.h"
#include "gpu/streamer_commands.h"

namespace BRIVO {

namespace {

u64 ReserveSlot(CommandList& list) {
    TimingRecord& timing = list.state.timing;
    const CommandSpace slot = list.memory.timestamps.Reserve(sizeof(u64));
    if (timing.chunks.size() < slot.chunk) {
        const InternalBuffer& block = list.memory.timestamps.CurrentBlock();
        timing.chunks.push_back({reinterpret_cast<TimingRecord::ChunkHeader*>(block.cpuAddress),
                                 block.allocation, static_cast<u32>(block.size), 0});
    }
    ++timing.chunks.back().slotCount;
    return slot.gpuAddress;
}

CmdPipeFlush* EmitTimestamp(CommandList& list, u64 slot) {
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    return new (buffer) CmdPipeFlush(TimestampCommand(list.device.switches, slot));
}

void EmitClockCopy(CommandList& list, u64 slot, CmdRegisterStore* (&stores)[2]) {
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    const HardwareSwitches& switches = list.device.switches;
    for (u32 half = 0; half < 2; ++half)
        stores[half] = EmitRegisterStore(buffer, switches, Register::Timestamp + 4 * half, slot + 4 * half);
}

void EmitClockCopy(CommandList& list) {
    CmdRegisterStore* stores[2];
    EmitClockCopy(list, ReserveSlot(list), stores);
}

void EmitMarkerTimestamps(CommandList& list) {
    EmitTimestamp(list, ReserveSlot(list));
    if ((list.listFlags & TimingRecord::ByRegister) != 0) EmitClockCopy(list);
}

}  // namespace

void BeginTimingRecord(CommandList& list) {
    if ((list.listFlags & TimingRecord::Tracked) == 0) return;
    list.SwitchCommandBuffer(BufferKind::Graphics);
    if ((list.listFlags & TimingRecord::ByRegister) == 0) {
        EmitTimestamp(list, ReserveSlot(list));
        return;
    }
    TimingRecord& timing = list.state.timing;
    timing.startSlot = ReserveSlot(list);
    EmitClockCopy(list, timing.startSlot, timing.start);
    timing.endSlot = ReserveSlot(list);
    EmitClockCopy(list);
}

void SetMarker(CommandList& list, u64 marker) {
    if ((list.listFlags & TimingRecord::Tracked) == 0) return;
    list.SwitchCommandBuffer(BufferKind::Graphics);
    EmitMarkerTimestamps(list);
    TimingRecord& timing = list.state.timing;
    timing.markers.push_back(timing.firstMarker + static_cast<u32>(marker));
}

void EmitPendingTimestamp(CommandList& list) {
    if ((list.listFlags & TimingRecord::Tracked) == 0) return;
    list.SwitchCommandBuffer(BufferKind::Graphics);
    TimingRecord& timing = list.state.timing;
    if ((list.listFlags & TimingRecord::ByRegister) != 0) {
        --timing.chunks.back().slotCount;  // the last clock copy begins an interval that no marker ends
        timing.end = EmitTimestamp(list, timing.endSlot);
        timing.writtenEnd = timing.endSlot;
    }
    for (const TimingRecord::Chunk& chunk : timing.chunks) *chunk.header = {.slotCount = chunk.slotCount};
}

}  // namespace BRIVO
