#include "blt/dispatch_package.h"

#include "gpu/state_bases.h"

namespace BRIVO {

// One chunk of the heap holds 2,028 binding tables at most. If an operation continues in the next chunk, its
// earlier pieces must be finished before the surface-state base moves there.
void KernelDispatchPackage::MoveToNextChunk(u32 surfaces, bool followsOtherPieces) {
    StateHeap& heap = memory_.surfaceStates;
    commands.MakeRoom(2 * sizeof(CmdPipeFlush) +
                      sizeof(CmdStateBases));  // so that writing the new base cannot fail
    heap.MakeRoom(BindingTableSize, surfaces * sizeof(SurfaceStateDescriptor));
    if (followsOtherPieces) EmitFlushesBeforeSurfaceStateBase(commands);
    EmitSurfaceStateBase(commands, heap.BaseAddress(), device_.adapter.layoutModule.Caches(),
                         device_.switches);
}

}  // namespace BRIVO
