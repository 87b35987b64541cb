#pragma once

#include "ddi/fixed_states.h"
#include "gpu/pipeline_blocks.h"

// The objects behind the handles of blend, rasterizer and depth-stencil states: the GPU's form of a
// description, which pipeline states copy, and the description for the compiler.

namespace BRIVO {

struct PreparedBlend {
    BlendStateBlock blendStateTable;
    CmdPixelBlend pixelBlendCommand;
};
PreparedBlend EncodeBlendState(const ddi::BlendDescription& description);

struct BlendState {
    using Description = ddi::BlendDescription;
    explicit BlendState(const Description& given);

    const Description description;  // with blending disabled where it has no effect
    const PreparedBlend prepared;
};

struct RasterizerState {
    using Description = ddi::RasterizerDescription;
    explicit RasterizerState(const Description& given);

    const Description description;
    CmdClip clipCommand;
    CmdRaster rasterCommand;
    CmdTriangleSetup setupCommand;
};

struct DepthStencilState {
    using Description = ddi::DepthStencilDescription;
    explicit DepthStencilState(const Description& given);

    const Description description;
    PreparedDepthStencil prepared;
};

}  // namespace BRIVO
