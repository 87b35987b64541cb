#pragma once

#include "gpu/pipeline_blocks.h"
#include "shader/graphics_programs.h"
#include "shader/graphics_source.h"

namespace BRIVO {

// Encodes the commands that make the last stage before the rasterizer write its outputs into buffers. Throws
// E_INVALIDARG if a stream has more entries than the GPU takes.
void EncodeStreamOutput(const StreamOutput& declaration, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks);

}  // namespace BRIVO
