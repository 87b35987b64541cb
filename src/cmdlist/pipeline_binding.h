#pragma once

#include "cmdlist/command_streams.h"
#include "pipeline/pipeline_state.h"

// Selects the pipeline that the commands of a list run in. Each buffer holds one kind of work; when the list
// switches buffers, it writes the commands that prepare the GPU for the next kind.

namespace BRIVO {

class CommandList;

// Called before `next` is selected. Writes the commands that prepare the GPU for `next`: into the buffer that
// is still selected, or into `next` itself if none is.
void EmitBufferSwitchSync(CommandList& list, BufferKind next);
// Selects the compute buffer, and the compute pipeline in the mode that a kernel needs.
CommandBuffer& EnterComputeBuffer(CommandList& list, const PipelineSelectRecord& mode = ComputeMode);
// Called at the end of a list. Clears the compute state and selects the graphics pipeline for the next list.
void EmitCloseComputeState(CommandList& list);

// Makes the queue also wait until the memory that pipeline states use is resident. Called at the end of a
// list, so that binding a pipeline state costs nothing.
void IncludePipelineResidency(CommandList& list);

}  // namespace BRIVO
