#pragma once

#include "cmdlist/command_list.h"
#include "gpu/streamer_commands.h"

// The flushes that barriers consist of, and those before and after clears, copies and resolves. Functions
// that take a list write into its buffer for built-in work.

namespace BRIVO {

inline void EmitReadInvalidate(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::ReadInvalidate};
}

inline void EmitDataCacheFlush(CommandBuffer& buffer) {
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::DataFlush |
                                       CmdPipeFlush::TextureInvalidate};
}

// Flushes the write caches. The fence write makes the GPU wait until all data has reached memory. Its value
// is the command's own address, which identifies the flush.
inline void EmitFlushWithFenceWrite(const Device& device, CommandBuffer& buffer) {
    void* place = buffer.Take(sizeof(CmdPipeFlush));
    ::new (place) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush | CmdPipeFlush::WriteData,
                               .address = device.PostSyncAddress(),
                               .data = reinterpret_cast<u64>(place)};
}

inline void EmitVertexFetchInvalidate(const Device& device, CommandBuffer& buffer) {
    EmitEmptyPipeFlushIfRequired(buffer, device.switches);
    EmitVertexFetchInvalidate(buffer, device.switches, device.PostSyncAddress());
}

inline void EmitCacheFlushAndInvalidate(CommandList& list) {
    CommandBuffer& buffer = list.streams[BufferKind::BuiltIn];
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    EmitReadInvalidate(buffer);
}

inline void EmitInvalidateAndFence(CommandList& list) {
    CommandBuffer& buffer = list.streams[BufferKind::BuiltIn];
    EmitReadInvalidate(buffer);
    EmitFlushWithFenceWrite(list.device, buffer);
}

// The flush after a clear. Waits as EmitFlushWithFenceWrite does, but writes the value 0.
inline void EmitClearFenceFlush(CommandList& list, u32 flushes = CmdPipeFlush::WriteFlush) {
    new (list.streams[BufferKind::BuiltIn])
        CmdPipeFlush{.flags = flushes | CmdPipeFlush::WriteData, .address = list.device.PostSyncAddress()};
}

}  // namespace BRIVO
