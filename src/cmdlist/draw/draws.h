#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/pipeline_variants.h"

namespace BRIVO {

// Selects the graphics buffer and writes all pending state, so that a draw command can follow. The
// instrumentation tool is told of one draw. Returns false if nothing can be drawn, because no graphics
// pipeline state with a vertex shader is bound.
bool PrepareDraw(CommandList& list, RootValues rootValues = RootValues::AsSet);

// Writes only the pending render targets and constants.
void EmitGraphicsStageBindings(CommandList& list);
// Makes room for all binding tables of a draw, which must lie in one chunk of the state heap. If this takes a
// new chunk, EmitGraphicsStageBindings writes all of them again. `moreEntries` and `moreStates` are for the
// caller's own tables.
void MakeRoomForBindingTables(CommandList& list, u32 moreEntries = 0, u32 moreStates = 0);

// --- Direct draws. Without pending state a draw is a few tests and one command, inlined into its entry. ---

[[gnu::always_inline]] inline void EmitDraw(CommandList& list, u32 access, u32 vertices, u32 instances,
                                            u32 startVertex, u32 startInstance, i32 baseVertex) {
    instances *= list.state.draws.views.count;
    new (list.streams[BufferKind::Graphics]) CmdDrawPrimitive{
        CmdDrawPrimitive::Predicated, access, vertices, startVertex, instances, startInstance, baseVertex};
}

template <u32 Access>
void FlushAndDraw(CommandList& list, u32 vertices, u32 instances, u32 startVertex, u32 startInstance,
                  i32 baseVertex);

template <u32 Access>
[[gnu::always_inline]] inline void Draw(CommandList& list, u32 vertices, u32 instances, u32 startVertex,
                                        u32 startInstance, i32 baseVertex) {
    if (vertices == 0 || instances == 0) return;
    if (list.state.dirty.Any(ReadByDraws) ||
        !list.streams[BufferKind::Graphics].HasRoom(sizeof(CmdDrawPrimitive))) [[unlikely]]
        return FlushAndDraw<Access>(list, vertices, instances, startVertex, startInstance, baseVertex);
    EmitDraw(list, Access, vertices, instances, startVertex, startInstance, baseVertex);
}

inline void DrawInstanced(CommandList& list, u32 vertices, u32 instances, u32 startVertex,
                          u32 startInstance) {
    Draw<CmdDrawPrimitive::Sequential>(list, vertices, instances, startVertex, startInstance, 0);
}

inline void DrawIndexedInstanced(CommandList& list, u32 indices, u32 instances, u32 startIndex,
                                 i32 baseVertex, u32 startInstance) {
    Draw<CmdDrawPrimitive::Indexed>(list, indices, instances, startIndex, startInstance, baseVertex);
}

}  // namespace BRIVO
