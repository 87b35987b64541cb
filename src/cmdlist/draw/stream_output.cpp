#include "cmdlist/draw/stream_output.h"

#include "core/adapter.h"

namespace BRIVO {

namespace {

void Enable(CmdStreamOutBuffer& command, const ddi::StreamOutputBufferView& view) {
    using Buffer = CmdStreamOutBuffer;
    command.Put(Buffer::IsOn, true);
    command.Put(Buffer::HasOffsetAddress, true);
    command.Put(Buffer::WritesOffset, true);
    command.Put(Buffer::Address, view.address);
    command.Put(Buffer::LastDword, static_cast<u32>(view.size / sizeof(u32)) - 1);
    command.Put(Buffer::OffsetAddress, view.filledSizeAddress);
    command.Put(Buffer::Offset, Buffer::FromMemory);
}

// Whether the buffer has room for a dword: the command cannot express a size of 0.
bool CanBeWritten(const ddi::StreamOutputBufferView& view) {
    return view.address != 0 && view.size >= sizeof(u32);
}

}  // namespace

void SoSetTargets(CommandList& list, u32 firstSlot, u32 count, const ddi::StreamOutputBufferView* views) {
    if (u64{firstSlot} + count > ddi::MaxStreamOutputBuffers) throw Exception(E_INVALIDARG);
    StreamOutputTargets& targets = list.state.draws.streamOutput;
    for (u32 i = 0; i < count; ++i) {
        const u32 slot = firstSlot + i;
        targets.changedSlots |= 1u << slot;
        targets.enabledSlots &= ~(1u << slot);
        if (views == nullptr || !CanBeWritten(views[i])) continue;
        targets.views[slot] = views[i];
        targets.enabledSlots |= 1u << slot;
    }
    list.state.dirty.Set(Dirty::StreamOutput);
}

void EmitStreamOutputBuffers(CommandList& list) {
    StreamOutputTargets& targets = list.state.draws.streamOutput;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    for (u32 slot = 0; slot < ddi::MaxStreamOutputBuffers; ++slot) {
        if (!base::Bit(targets.changedSlots | targets.enabledSlots, slot)) continue;
        CmdStreamOutBuffer command;
        command.Put(CmdStreamOutBuffer::Slot, slot);
        command.Put(CmdStreamOutBuffer::CacheControl,
                    list.device.adapter.layoutModule.Caches()[MemoryUsage::StreamOutput]);
        if (base::Bit(targets.enabledSlots, slot)) Enable(command, targets.views[slot]);
        new (buffer) CmdStreamOutBuffer(command);
    }
    targets.changedSlots = 0;
    if (targets.enabledSlots != 0) {
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    } else {
        list.state.dirty.Clear(Dirty::StreamOutput);
    }
}

}  // namespace BRIVO
