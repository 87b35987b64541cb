#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Tells the instrumentation tool of the next draw, and lets it run kernels of its own in that draw. Writes
// the pipeline state's shaders again, but not its other state.
void InstrumentDraw(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
