#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

// Tells the instrumentation tool of the next draw, and lets it run kernels of its own in that draw. Called
// after the pipeline state's commands have been written.
void InstrumentDraw(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
