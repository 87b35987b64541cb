#include "cmdlist/draw/output_merger.h"

namespace BRIVO {

void OmSetBlendFactor(CommandList& list, const std::array<f32, 4>* factor) {
    list.state.draws.blendFactor = *Require(factor);
    list.state.dirty.Set(Dirty::BlendFactor);
}

void OmSetStencilRef(CommandList& list, u32 reference) {
    list.state.draws.stencilReference = static_cast<u8>(reference);
    list.state.dirty.Set(Dirty::DepthStencil);
}

void EmitBlendFactor(CommandList& list) {
    EmitDynamicState<CmdColorCalculatorPointer>(
        list, ColorCalculatorState{.blendFactor = list.state.draws.blendFactor});
}

void EmitDepthStencil(CommandList& list, const GraphicsPipelineState& pipeline) {
    CmdDepthStencil command = pipeline.blocks.depthStencil.With(list.state.draws.stencilReference);
    if (list.state.draws.samplesDepth) [[unlikely]] {
        for (const auto field :
             {CmdDepthStencil::TestsStencil, CmdDepthStencil::WritesStencil, CmdDepthStencil::IsTwoSided})
            command.Set(field, false);
    }
    new (list.streams[BufferKind::Graphics]) CmdDepthStencil(command);
    if (pipeline.ConstantsOf(Stage::Pixel).stencilReference) list.state.dirty.Set(Dirty::StageBlocks);
}

}  // namespace BRIVO
