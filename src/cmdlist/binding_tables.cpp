#include "cmdlist/binding_tables.h"

#include "core/adapter.h"
#include "gpu/commands/streamer.h"
#include "gpu/state_bases.h"

namespace BRIVO {

CommandSpace ReserveSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates) {
    StateHeap& heap = list.memory.surfaceStates;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    if (heap.MakeRoom(u64{entries} * sizeof(u32), u64{surfaceStates} * StateHeap::SurfaceStateSize)) {
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
        new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall | CmdPipeFlush::StateInvalidate |
                                           CmdPipeFlush::TextureInvalidate};
        EmitSurfaceStateBase(buffer, heap.BaseAddress(), list.device.adapter.layoutModule.Caches(),
                             list.device.switches);
    }
    return heap.ReserveBindingTable(entries);
}

}  // namespace BRIVO
