#include "cmdlist/buffer_writes.h"

#include "gpu/commands.h"

namespace BRIVO {

namespace {

constexpr u64 LowestAddress = 256;  // what lies below is no buffer

void Write(CommandBuffer& buffer, const ddi::ImmediateWrite& write, ddi::ImmediateWriteMode mode) {
    if (mode == ddi::ImmediateWriteMode::MarkerOut) {
        new (buffer) CmdMemoryAtomic{.header = CmdMemoryAtomic::WriteWhenFinished,
                                     .destination = write.address,
                                     .operands = {write.value}};
    } else {
        new (buffer) CmdMemoryWrite{.destination = write.address, .value = write.value};
    }
}

}  // namespace

void WriteBufferImmediate(CommandList& list, u32 count, const ddi::ImmediateWrite* writes,
                          const ddi::ImmediateWriteMode* modes) {
    if (writes == nullptr) return;
    for (u32 i = 0; i < count; ++i) {
        if (writes[i].address < LowestAddress) continue;
        const auto mode = modes != nullptr ? modes[i] : ddi::ImmediateWriteMode::Default;
        Write(list.GetCurrentCommandBuffer(), writes[i], mode);
    }
}

}  // namespace BRIVO
