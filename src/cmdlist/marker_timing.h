#pragma once

#include <vector>

#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

class CommandList;

// The timestamps that a list writes while a tool measures the application: at the start, at each marker and,
// with `ByRegister`, at the end. They lie in chunks of memory that the kernel-mode driver reads. Queues
// report these chunks to it, and give lists that run together a common start and end.
struct TimingRecord {
    // Bits of ListObject::listFlags
    static constexpr u32 Tracked = 3;
    static constexpr u32 ByRegister = 2;  // also records the end, and copies of the GPU's clock register

    struct ChunkHeader {
        u32 sequence;
        u32 slotCount;
        u32 skipped;  // bytes of leading slots that do not count
        u32 reserved;
    };
    struct Chunk {
        ChunkHeader* header;
        u32 allocation;
        u32 size;
        u32 slotCount;
    };

    std::vector<Chunk> chunks;
    std::vector<u32> markers;
    u32 firstMarker = 0;  // the last marker before the running bundle; added to the bundle's own markers

    CmdRegisterStore* start[2]{};
    CmdPipeFlush* end = nullptr;
    u64 startSlot = 0;
    u64 endSlot = 0;
    bool writesStart = true;
    u64 writtenEnd = 0;  // the slot that the end time is written to; 0 for none
};

// The command that writes the GPU's time to `slot`. On some GPUs it waits for all earlier work.
inline CmdPipeFlush TimestampCommand(const HardwareSwitches& switches, u64 slot) {
    return {.flags = CmdPipeFlush::WriteTimestamp | (switches.timestampsStall ? CmdPipeFlush::Stall : 0u),
            .address = slot};
}

void BeginTimingRecord(CommandList& list);
void SetMarker(CommandList& list, u64 marker);
void EmitPendingTimestamp(CommandList& list);

}  // namespace BRIVO
