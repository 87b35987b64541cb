#include "gpu/streamer_commands.h"

namespace BRIVO {

void EmitMemoryWrite(CommandBuffer& buffer, u64 destination, std::span<const u32> values) {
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

}  // namespace BRIVO
