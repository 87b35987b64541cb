#pragma once

#include "blt/dispatch_package.h"
#include "cmdlist/transfer/flushes.h"

// The one way of a built-in operation into a command list.

namespace BRIVO {

// Selects the buffer of built-in work and answers the package that a builder writes to, after the caller's
// own flushes. The next draw writes again what the operation disturbs.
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

// Stands before and behind a copy: earlier writes are in memory, and no cache holds older contents or
// vertices.
inline void EmitCopyFlushes(CommandList& list) {
    EmitCacheFlushAndInvalidate(list);
    EmitVertexFetchInvalidate(list.device, list.streams[BufferKind::BuiltIn]);
}

// Those of tile copies and decompressions, which also wait until the writes are in memory.
inline void EmitFencedCopyFlushes(CommandList& list) {
    EmitInvalidateAndFence(list);
    EmitVertexFetchInvalidate(list.device, list.streams[BufferKind::BuiltIn]);
}

}  // namespace BRIVO
