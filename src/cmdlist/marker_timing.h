#pragma once

#include <vector>

#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

namespace BRIVO {

class CommandList;

// What a list keeps of the timestamps that the runtime asks for when a tool measures the application: one at
// each marker, one at the start and one at the end. They stand in chunks of memory that the kernel-mode
// driver reads. Queues tell it where, and see to it that lists which run together have one start and one end.
struct TimingRecord {
    // ListObject::listFlags
    static constexpr u32 Tracked = 3;
    static constexpr u32 ByRegister = 2;  // also copies of the GPU's clock, and a start and an end

    struct ChunkHeader {
        u32 sequence;
        u32 slotCount;
        u32 skipped;  // bytes before the first slot that counts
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
    u32 firstMarker = 0;  // markers in bundles count from the one before the bundle

    CmdRegisterStore* start[2]{};
    CmdPipeFlush* end = nullptr;
    u64 startSlot = 0;
    u64 endSlot = 0;
    bool writesStart = true;
    u64 writtenEnd = 0;  // the slot that gets the end; 0 for none
};

// Writes the GPU's time when all earlier work is done.
inline CmdPipeFlush TimestampCommand(const HardwareSwitches& switches, u64 slot) {
    return {.flags = CmdPipeFlush::WriteTimestamp | (switches.timestampsStall ? CmdPipeFlush::Stall : 0u),
            .address = slot};
}

void BeginTimingRecord(CommandList& list);
void SetMarker(CommandList& list, u64 marker);
void EmitPendingTimestamp(CommandList& list);

}  // namespace BRIVO
