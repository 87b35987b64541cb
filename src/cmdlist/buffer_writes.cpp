#include "cmdlist/buffer_writes.h"

#include "gpu/commands.h"

namespace BRIVO {

void WriteBufferImmediate(CommandList& list, u32 count, const ddi::ImmediateWrite* writes,
                          const ddi::ImmediateWriteMode* modes) {
    constexpr u64 LowestAddress = 256;  // what lies below is no buffer
    if (count == 0 || writes == nullptr) return;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    for (u32 i = 0; i < count; ++i) {
        const auto& [address, value] = writes[i];
        if (address < LowestAddress) continue;
        if (modes != nullptr && modes[i] == ddi::ImmediateWriteMode::MarkerOut) {
            new (buffer) CmdMemoryAtomic{
                .header = CmdMemoryAtomic::WriteWhenFinished, .destination = address, .operands = {value}};
        } else {
            new (buffer) CmdMemoryWrite{.destination = address, .value = value};
        }
    }
}

}  // namespace BRIVO
