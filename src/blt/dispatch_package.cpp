#include "blt/dispatch_package.h"

#include "gpu/state_bases.h"

namespace BRIVO {

// One chunk of the heap holds 2,028 binding tables at most. Where an operation goes on in the next one, its
// earlier pieces must be done with the base.
void KernelDispatchPackage::MoveToNextChunk(u32 surfaces, bool isBehindPieces) {
    StateHeap& heap = memory_.surfaceStates;
    commands.MakeRoom(2 * sizeof(CmdPipeFlush) +
                      sizeof(CmdStateBases));  // so that telling the GPU cannot fail
    heap.MakeRoom(BindingTableSize, surfaces * sizeof(SurfaceStateDescriptor));
    if (isBehindPieces) EmitFlushesBeforeSurfaceStateBase(commands);
    EmitSurfaceStateBase(commands, heap.BaseAddress(), device_.adapter.layoutModule.Caches(),
                         device_.switches);
}

}  // namespace BRIVO
