#include "pipeline/shader_comment.h"

#include <algorithm>

#include "pipeline/compute_pipeline_state.h"
#include "pipeline/graphics_pipeline_state.h"
#include "shader/isa_disassembler.h"

namespace BRIVO {

namespace {

using DisassemblerContext = IsaDisassembler::Context;

// Nothing is escaped: tools expect the listing as it is.
void WriteShaderCommentXml(const DisassemblerContext& context, std::string_view stage,
                           std::span<const u8> kernel, std::string& text) {
    constexpr std::string_view Header =
        "// This is a driver generated header comment and consequently has no source opcode information\n";
    text.append("<shader ilsource=\"DXBC\" stage=\"").append(stage).append("\">\n<comment>\n<![CDATA[");
    text.append(Header);
    if (!kernel.empty()) text.append(context.Disassemble(kernel));
    text.append("]]>\n</comment>\n</shader>\n");
}

std::span<const u8> WidestPixelKernel(const GraphicsPipelineState& pipeline) {
    if (pipeline.programs.pixel == nullptr) return {};
    const auto widthOf = [&](u32 kernel) { return PixelKernelWidth(pipeline.blocks.pixelShader, kernel); };
    return BytesOf(pipeline.programs.pixel->Compiled().kernels[std::ranges::max({0u, 1u, 2u}, {}, widthOf)]);
}

// The pixel stage is listed even without a program.
void RetrieveShaderCommentA(const DisassemblerContext& context, const GraphicsPipelineState& pipeline,
                            std::string& text) {
    constexpr std::string_view Names[] = {"VS", "HS", "DS", "GS", "PS"};
    ForEachStageProgram(pipeline.programs, [&](Stage stage, const auto& program) {
        const std::string_view name = Names[static_cast<u32>(stage)];
        if (stage == Stage::Pixel) {
            WriteShaderCommentXml(context, name, WidestPixelKernel(pipeline), text);
        } else if (program != nullptr) {
            WriteShaderCommentXml(context, name, BytesOf(program->Compiled().kernels[0]), text);
        }
    });
}

void RetrieveShaderCommentB(const DisassemblerContext& context, const ComputePipelineState& pipeline,
                            std::string& text) {
    WriteShaderCommentXml(context, "CS", BytesOf(pipeline.compiled.program.record.kernels[0]), text);
}

}  // namespace

std::string MakeShaderComment(const IsaDisassembler& disassembler, const PipelineState& pipeline) {
    DisassemblerContext context(disassembler);
    std::string text = "<comments>\n";
    if (pipeline.mode.kind == PipelineKind::Compute) {
        RetrieveShaderCommentB(context, static_cast<const ComputePipelineState&>(pipeline), text);
    } else {
        RetrieveShaderCommentA(context, static_cast<const GraphicsPipelineState&>(pipeline), text);
    }
    text += "</comments>\n";
    context.Release();
    return text;
}

}  // namespace BRIVO
