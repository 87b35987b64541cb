#pragma once

#include "gpu/pipeline_blocks.h"
#include "pipeline/pipeline_create_args.h"
#include "shader/graphics_programs.h"

// The commands of a graphics pipeline state that come from its state objects, fitted to its programs. They
// are written into blocks that have their defaults and the commands of the stages.

namespace BRIVO {

void EncodeVertexFetch(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                       PipelineBlocks& blocks);
// Answers whether all samples lie in the center of their pixel.
bool EncodeRasterization(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                         PipelineBlocks& blocks);
void EncodePipelineBlendState(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                              PipelineBlocks& blocks);
void EncodeDepthStencil(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks);

// Whether draws only add to their render targets and change nothing else.
bool BlendsAdditively(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs);

}  // namespace BRIVO
