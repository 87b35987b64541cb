#include "cmdlist/draw/input_assembly.h"

#include <bit>

#include "core/adapter.h"
#include "gpu/streamer_commands.h"

namespace BRIVO {

namespace {

u32 HardwareTopology(u32 topology) {
    using Given = ddi::PrimitiveTopology;
    if (topology >= Given::PointList && topology <= Given::TriangleStrip) return topology;
    if (topology >= Given::LineListWithAdjacency && topology <= Given::TriangleStripWithAdjacency)
        return topology - Given::LineListWithAdjacency + CmdTopology::LineListWithAdjacency;
    if (topology >= Given::PatchListOf1 && topology <= Given::PatchListOf32)
        return topology - Given::PatchListOf1 + CmdTopology::PatchListOf1;
    return CmdTopology::PointList;
}

u32 IndexSizeOf(ddi::Format format) {
    return format == ddi::Format::R32_UINT ? 2 : format == ddi::Format::R16_UINT ? 1 : 0;
}

void EncodeVertexBuffers(VertexBufferState* state, const InputAssembly& input, u32 slots, u32 cacheControl) {
    using State = VertexBufferState;
    for (; slots != 0; slots &= slots - 1, ++state) {
        const u32 slot = std::countr_zero(slots);
        const u32 fields = State::Slot.Encode(slot) | State::ChangesAddress.Encode(true);
        if (!base::Bit(input.viewSlots, slot)) {
            ::new (state) State{fields | State::IsNull.Encode(true), 0, 0};
            continue;
        }
        const auto [address, size, stride] = input.vertexBuffers[slot];
        ::new (state) State{fields | State::CacheControl.Encode(cacheControl) | State::Stride.Encode(stride) |
                                State::IsNull.Encode(size == 0),
                            base::CanonicalAddress(address), size};
    }
}

}  // namespace

void IaSetTopology(CommandList& list, u32 topology) {
    list.state.draws.input.topology = topology;
    list.state.dirty.Set(Dirty::Topology);
}

void IaSetIndexBuffer(CommandList& list, const ddi::IndexBufferView* view) {
    list.state.draws.input.indexBuffer = view != nullptr ? *view : ddi::IndexBufferView{};
    list.state.dirty.Set(Dirty::IndexBuffer);
}

void IaSetVertexBuffers(CommandList& list, u32 firstSlot, u32 count, const ddi::VertexBufferView* views) {
    if (count == 0) return;
    if (u64{firstSlot} + count > ddi::MaxVertexBufferViews) throw Exception(E_INVALIDARG);
    InputAssembly& input = list.state.draws.input;
    const u32 slots = ~0u >> (32 - count) << firstSlot;
    if (views != nullptr) {
        for (u32 i = 0; i < count; ++i) {
            input.vertexBuffers[firstSlot + i] = views[i];
        }
        input.viewSlots |= slots;
    } else {
        input.viewSlots &= ~slots;
    }
    input.changedSlots |= slots;
    list.state.dirty.Set(Dirty::VertexBuffers);
}

void EmitTopology(CommandList& list) {
    CmdTopology command;
    command.Put(CmdTopology::Topology, HardwareTopology(list.state.draws.input.topology));
    new (list.streams[BufferKind::Graphics]) CmdTopology(command);
}

void EmitIndexBuffer(CommandList& list) {
    const ddi::IndexBufferView& view = list.state.draws.input.indexBuffer;
    CmdIndexBuffer command;
    if (view.format != ddi::Format::Unknown) {
        command.Put(CmdIndexBuffer::IndexSize, IndexSizeOf(view.format));
        command.Put(CmdIndexBuffer::CacheControl,
                    list.device.adapter.layoutModule.Caches()[MemoryUsage::IndexBuffer]);
        command.Put(CmdIndexBuffer::Address, view.address);
        command.Put(CmdIndexBuffer::Size, view.size);
    }
    new (list.streams[BufferKind::Graphics]) CmdIndexBuffer(command);
}

void EmitVertexBuffers(CommandList& list) {
    InputAssembly& input = list.state.draws.input;
    const Device& device = list.device;
    CommandBuffer& buffer = list.streams[BufferKind::Graphics];
    const u32 slots = input.changedSlots | u32{list.state.dirty.Any(Dirty::FirstVertexBuffer)};
    const u32 count = std::popcount(slots);
    assert(count != 0 && "the command cannot be empty");

    EmitEmptyPipeFlushIfRequired(buffer, device.switches);
    EmitVertexFetchInvalidate(buffer, device.switches, device.PostSyncAddress());
    auto* command = ::new (buffer.Take(sizeof(CmdVertexBuffers) + count * sizeof(VertexBufferState)))
        CmdVertexBuffers{CmdVertexBuffers::Header(count)};
    EncodeVertexBuffers(reinterpret_cast<VertexBufferState*>(command + 1), input, slots,
                        device.adapter.layoutModule.Caches()[MemoryUsage::VertexBuffer]);
    input.changedSlots = 0;
}

}  // namespace BRIVO
