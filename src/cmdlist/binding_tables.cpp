#include "cmdlist/binding_tables.h"

#include "core/adapter.h"
#include "gpu/commands/streamer.h"
#include "gpu/state_bases.h"

namespace BRIVO {

void MakeRoomForSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates) {
    StateHeap& heap = list.memory.surfaceStates;
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    // Room for the commands below, so that writing them cannot fail once the heap has taken a new chunk.
    buffer.MakeRoom(2 * sizeof(CmdPipeFlush) + sizeof(CmdStateBases));
    if (heap.MakeRoom(u64{entries} * sizeof(u32), u64{surfaceStates} * StateHeap::SurfaceStateSize)) {
        list.state.dirty.Set(Dirty::RenderTargets);
        EmitFlushesBeforeSurfaceStateBase(buffer);
        EmitSurfaceStateBase(buffer, heap.BaseAddress(), list.device.adapter.layoutModule.Caches(),
                             list.device.switches);
    }
}

CommandSpace ReserveSurfaceStates(CommandList& list, u32 entries, u32 surfaceStates) {
    MakeRoomForSurfaceStates(list, entries, surfaceStates);
    return list.memory.surfaceStates.ReserveBindingTable(entries);
}

}  // namespace BRIVO
