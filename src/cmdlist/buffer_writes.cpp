#include "cmdlist/buffer_writes.h"

#include "gpu/streamer_commands.h"
#include "resources/resource.h"

namespace BRIVO {

namespace {

u64 AddressOf(const ddi::BufferPlacement& placement) {
    return ObjectFromHandle<Resource>(placement.resource).GpuAddress() + placement.offset;
}

constexpr u64 LongestAtomicCopy = 2 * sizeof(CmdMemoryAtomic) + 2 * sizeof(CmdRegisterCopy);

void EmitAtomicCopy(CommandBuffer& buffer, const HardwareSwitches& switches, u64 destination, u64 source,
                    u64 size) {
    constexpr u32 Read = Register::General(4), Written = Register::General(0);
    if (size == 4) {
        new (buffer) CmdMemoryAtomic{.header = CmdMemoryAtomic::ReadDword, .destination = source};
        EmitRegisterStore(buffer, switches, Read, destination);
    } else if (size == 8) {
        new (buffer) CmdMemoryAtomic{.header = CmdMemoryAtomic::ReadQword, .destination = source};
        new (buffer) CmdRegisterCopy{.source = Read, .destination = Written};
        new (buffer) CmdRegisterCopy{.source = Read + 4, .destination = Written + 4};
        new (buffer) CmdMemoryAtomic{.header = CmdMemoryAtomic::WriteQword, .destination = destination};
    }
}

}  // namespace

void WriteBufferImmediate(CommandList& list, u32 count, const ddi::ImmediateWrite* writes,
                          const ddi::ImmediateWriteMode* modes) {
    constexpr u64 LowestAddress = 256;  // no buffer lies below
    if (count == 0 || writes == nullptr) return;
    CommandBuffer* buffer = &list.GetCurrentCommandBuffer();
    for (u32 i = 0; i < count; ++i) {
        const auto& [address, value] = writes[i];
        if (address < LowestAddress) continue;
        if (modes != nullptr && modes[i] == ddi::ImmediateWriteMode::MarkerOut) {
            buffer = &list.GetPipelinedCommandBuffer();
            new (*buffer) CmdMemoryAtomic{
                .header = CmdMemoryAtomic::WriteWhenFinished, .destination = address, .operands = {value}};
        } else {
            new (*buffer) CmdMemoryWrite{.destination = address, .value = value};
        }
    }
}

void AtomicCopyBuffer(CommandList& list, ddi::BufferPlacement destination, ddi::BufferPlacement source,
                      u64 size) {
    const u64 to = AddressOf(destination), from = AddressOf(source);
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    if (list.state.isPredicated) {
        buffer.MakeRoom(LongestAtomicCopy + 2 * sizeof(CmdSetPredicate));
        new (buffer) CmdSetPredicate{CmdSetPredicate::On};
    }
    EmitAtomicCopy(buffer, list.device.switches, to, from, size);
    if (list.state.isPredicated) new (buffer) CmdSetPredicate{CmdSetPredicate::Off};
}

}  // namespace BRIVO
