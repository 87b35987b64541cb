#include "gpu/streamer_commands.h"

namespace BRIVO {

void EmitMemoryWrite(CommandBuffer& buffer, u64 destination, std::span<const u32> values) {
    constexpr std::size_t MaxValues = 1022;  // the length in the header has 10 bits
    while (values.size() > MaxValues) {
        EmitMemoryWrite(buffer, destination, values.first(MaxValues));
        values = values.subspan(MaxValues);
        destination += MaxValues * sizeof(u32);
    }
    if (values.size() == 1) {
        new (buffer) CmdMemoryWrite{.destination = destination, .value = values[0]};
        return;
    }
    struct {
        u32 header;
        JumpAddress destination;
    } const start{0x10000001 + static_cast<u32>(values.size()), destination};
    u8* command = static_cast<u8*>(buffer.Take(sizeof start + values.size_bytes()));
    std::memcpy(command, &start, sizeof start);
    std::memcpy(command + sizeof start, values.data(), values.size_bytes());
}

void EmitVertexFetchInvalidate(CommandBuffer& buffer, const HardwareSwitches& switches, u64 postSyncAddress) {
    auto* flush = new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::VertexFetchInvalidate};
    if (!switches.fenceOnVertexFetchInvalidate) return;
    flush->flags = CmdPipeFlush::VertexFetchInvalidate | CmdPipeFlush::WriteData;
    flush->address = postSyncAddress;
    flush->data = reinterpret_cast<u64>(flush);
}

}  // namespace BRIVO
