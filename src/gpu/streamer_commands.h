#pragma once

#include <span>

#include "gpu/command_buffer.h"
#include "gpu/commands/streamer.h"
#include "gpu/hardware_switches.h"

// Commands that take more than filling in a struct.

namespace BRIVO {

// Stores a register in memory. Some GPUs need the value loaded back before anything else happens.
inline CmdRegisterStore* EmitRegisterStore(CommandBuffer& buffer, const HardwareSwitches& switches,
                                           u32 offset, u64 destination) {
    auto* store = new (buffer) CmdRegisterStore{.offset = offset, .destination = destination};
    if (switches.reloadAfterRegisterStore) {
        new (buffer) CmdRegisterLoad{.offset = Register::General(10), .source = destination};
    }
    return store;
}

// Loads both halves of a 64-bit register.
inline void EmitWideRegisterLoad(CommandBuffer& buffer, u32 offset, u64 source) {
    new (buffer) CmdRegisterLoad{.offset = offset, .source = source};
    new (buffer) CmdRegisterLoad{.offset = offset + 4, .source = source + 4};
}
// Stores both halves of a 64-bit register, and never loads them back.
inline void EmitWideRegisterStore(CommandBuffer& buffer, u32 offset, u64 destination) {
    new (buffer) CmdRegisterStore{.offset = offset, .destination = destination};
    new (buffer) CmdRegisterStore{.offset = offset + 4, .destination = destination + 4};
}

// Writes `Count` dwords to memory. If the count is not a constant, use EmitMemoryWrite.
template <u32 Count>
struct CmdMemoryWrites {
    u32 header = 0x10000001 + Count;
    JumpAddress destination;
    u32 values[Count];
};

void EmitMemoryWrite(CommandBuffer& buffer, u64 destination, std::span<const u32> values);

// Makes later commands wait until all earlier work is done.
inline void EmitCsStall(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
}

// Some GPUs need an empty flush before a flush that invalidates read caches.
inline void EmitEmptyPipeFlushIfRequired(CommandBuffer& buffer, const HardwareSwitches& switches) {
    if (switches.emptyFlushFirst) new (buffer) CmdPipeFlush{};
}

// Some GPUs need all writes flushed before the compute state changes.
inline void EmitWriteFlushIfRequired(CommandBuffer& buffer, const HardwareSwitches& switches) {
    if (switches.writeFlushBeforeCompute) new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
}

// If the GPU needs a write with this flush, it goes to `postSyncAddress`, which is never read.
void EmitVertexFetchInvalidate(CommandBuffer& buffer, const HardwareSwitches& switches, u64 postSyncAddress);

}  // namespace BRIVO
