#pragma once

#include "gpu/pipeline_blocks.h"
#include "shader/graphics_programs.h"
#include "shader/graphics_source.h"

namespace BRIVO {

// Has the last stage in front of the rasterizer write into buffers. Throws E_INVALIDARG for a stream with
// more entries than the GPU takes.
void EncodeStreamOutput(const StreamOutput& declaration, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks);

}  // namespace BRIVO
