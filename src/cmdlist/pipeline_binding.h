#pragma once

#include "cmdlist/command_streams.h"
#include "pipeline/pipeline_state.h"

// Which pipeline the commands of a list run in. Each buffer holds commands of one sort; what it takes to get
// from one sort to another is written where a list switches its buffers.

namespace BRIVO {

class CommandList;

// Written behind what the selected buffer holds, before `next` is selected.
void EmitBufferSwitchSync(CommandList& list, BufferKind next);
// Selects the compute buffer, and the compute pipeline in the mode that a kernel wants.
CommandBuffer& EnterComputeBuffer(CommandList& list, const PipelineSelectRecord& mode = ComputeMode);
// Written at the end of a list: the next one finds the GPU as this one did.
void EmitCloseComputeState(CommandList& list);

// What pipeline states have in GPU memory may still be on its way there, and the queue has to wait for that
// too. It is counted in once, at the end of a list, so that binding one costs nothing.
void IncludePipelineResidency(CommandList& list);

}  // namespace BRIVO
