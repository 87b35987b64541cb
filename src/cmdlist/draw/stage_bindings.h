#pragma once

#include "cmdlist/command_list.h"
#include "pipeline/graphics_pipeline_state.h"

// What the stages of a draw read: the root arguments, which all share, a block of their own with the values
// that only the driver knows, and the data of root constant-buffer views. A draw that is recorded keeps what
// it was given: every change goes into new memory.

namespace BRIVO {

// Gives the GPU a copy of the root arguments.
void UploadRootArguments(CommandList& list);
// A new block for each stage that has one.
void PrepareStageConstants(CommandList& list, const GraphicsPipelineState& pipeline);

// Whether a stage gets its constants through a binding table, and what that takes of the state heap at most.
inline bool ReadsThroughBindingTables(const GraphicsPipelineState& pipeline) {
    return pipeline.stagesWithConstants != 0 &&
           (pipeline.ConstantsOf(Stage::Hull).readsThroughBindingTable ||
            pipeline.ConstantsOf(Stage::Geometry).readsThroughBindingTable);
}
inline constexpr u32 ConstantTables = 2, ConstantTableEntries = 2;

// Tells each stage where its constants lie. The state heap has room for the tables.
void EmitPushConstants(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
