#pragma once

#include "cmdlist/command_list.h"

namespace BRIVO {

void OmSetBlendFactor(CommandList& list, const std::array<f32, 4>* factor);
void OmSetStencilRef(CommandList& list, u32 reference);

void EmitBlendFactor(CommandList& list);
void EmitBlendState(CommandList& list, const GraphicsPipelineState& pipeline);
// The pipeline state's tests with the list's reference.
void EmitDepthStencil(CommandList& list, const GraphicsPipelineState& pipeline);

}  // namespace BRIVO
