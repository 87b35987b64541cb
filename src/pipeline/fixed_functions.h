#pragma once

#include "gpu/pipeline_blocks.h"
#include "pipeline/pipeline_create_args.h"
#include "shader/graphics_programs.h"

// Encodes the commands for the fixed functions of a graphics pipeline state, adapted to its programs.
// `blocks` must already have their defaults and the commands of the shader stages.

namespace BRIVO {

void EncodeVertexFetch(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                       PipelineBlocks& blocks);
// Returns whether all samples lie in the center of their pixel.
bool EncodeRasterization(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                         PipelineBlocks& blocks);
void EncodePipelineBlendState(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                              PipelineBlocks& blocks);
void EncodeDepthStencil(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks);

// Whether draws may run in any order, because they only add to their render targets.
bool BlendsAdditively(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs);

}  // namespace BRIVO
