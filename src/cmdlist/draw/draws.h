#pragma once

#include "cmdlist/command_list.h"
#include "cmdlist/pipeline_variants.h"

namespace BRIVO {

void DrawInstanced(CommandList& list, u32 vertices, u32 instances, u32 startVertex, u32 startInstance);
void DrawIndexedInstanced(CommandList& list, u32 indices, u32 instances, u32 startIndex, i32 baseVertex,
                          u32 startInstance);

// Selects the graphics commands and tells the GPU all that it has yet to hear, so that a draw command can
// follow. The instrumentation tool hears of one draw. False, and nothing is written, while no graphics
// pipeline state is bound.
bool PrepareDraw(CommandList& list, RootValues rootValues = RootValues::AsSet);

// The part of that which concerns render targets and constants.
void EmitGraphicsStageBindings(CommandList& list);

}  // namespace BRIVO
