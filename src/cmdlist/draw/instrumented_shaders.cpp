#include "cmdlist/draw/instrumented_shaders.h"

#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

struct InstrumentedDraw {
    CommandList& list;
    const GraphicsPipelineState& pipeline;
    const u64 number;

    // Writes a stage's command again, with the tool's own kernels in it.
    template <class ShaderCommand>
    void Emit(Stage stage, ShaderCommand command, GraphicsKernel first) const {
        if (!pipeline.Has(stage)) return;
        for (u32 i = 0; i < std::size(ShaderCommand::Kernels); ++i) {
            const auto kernel = static_cast<GraphicsKernel>(static_cast<u32>(first) + i);
            if (!pipeline.Runs(kernel)) continue;
            const std::optional<u32> start = list.device.adapter.instrumentation.SubstituteKernel(
                list.device, pipeline.KernelIdentifier(kernel), pipeline.serial, list.identifier, number);
            if (start) command.Set(ShaderCommand::Kernels[i], *start);
        }
        new (list.streams[BufferKind::Graphics]) ShaderCommand(command);
    }
};

void EmitInstrumentedShaderCommands(const InstrumentedDraw& draw) {
    const PipelineBlocks& blocks = draw.pipeline.blocks;
    draw.Emit(Stage::Vertex, blocks.vertexShader, GraphicsKernel::Vertex);
    if (draw.pipeline.Has(Stage::Geometry) && blocks.flushesBeforeGeometryShader)
        new (draw.list.streams[BufferKind::Graphics]) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    draw.Emit(Stage::Geometry, blocks.geometryShader, GraphicsKernel::Geometry);
    draw.Emit(Stage::Hull, blocks.hullShader, GraphicsKernel::Hull);
    draw.Emit(Stage::Domain, blocks.domainShader, GraphicsKernel::Domain0);
    draw.Emit(Stage::Pixel, blocks.pixelShader, GraphicsKernel::Pixel0);
}

}  // namespace

void InstrumentDraw(CommandList& list, const GraphicsPipelineState& pipeline) {
    const u64 number = list.state.callCount++;
    list.device.adapter.instrumentation.NotifyInstrumentationOfDraw(list.device, pipeline.serial,
                                                                    list.identifier, number);
    EmitInstrumentedShaderCommands({list, pipeline, number});
}

}  // namespace BRIVO
