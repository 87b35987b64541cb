#pragma once

#include "blt/dispatch_package.h"
#include "cmdlist/transfer/flushes.h"

// How all built-in operations are recorded into a command list.

namespace BRIVO {

// Selects the buffer for built-in work, and returns the package through which a builder writes its commands
// there. The caller writes its flushes first. The next draw writes the `disturbed` state again.
inline KernelDispatchPackage BeginBuiltIn(CommandList& list, Dirty disturbed = DisturbedByBuiltIns) {
    list.SwitchCommandBuffer(BufferKind::BuiltIn);
    list.state.dirty.Set(disturbed);
    return {list.device,
            {.commands = list.streams[BufferKind::BuiltIn],
             .surfaceStates = list.memory.surfaceStates,
             .dynamicState = list.memory.dynamicState,
             .vertices = list.memory.vertices,
             .residency = list.state.residency}};
}

// Written before and after a copy: earlier writes reach memory, and no cache keeps older data or vertices.
inline void EmitCopyFlushes(CommandList& list) {
    EmitCacheFlushAndInvalidate(list);
    EmitVertexFetchInvalidate(list.device, list.streams[BufferKind::BuiltIn]);
}

// Written before and after a tile copy or a decompression. Like EmitCopyFlushes, but also waits until earlier
// writes are in memory.
inline void EmitFencedCopyFlushes(CommandList& list) {
    EmitInvalidateAndFence(list);
    EmitVertexFetchInvalidate(list.device, list.streams[BufferKind::BuiltIn]);
}

}  // namespace BRIVO
