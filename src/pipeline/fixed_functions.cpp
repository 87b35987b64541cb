#include "pipeline/fixed_functions.h"

#include "pipeline/element_layout.h"
#include "pipeline/fixed_states.h"
#include "shader/blend_analysis.h"

namespace BRIVO {

using siblings::CompiledPsProgram;

namespace {

template <class Record>
const Record* CompiledOrNull(const StageProgram<Record>& stage) {
    return stage != nullptr ? &stage->Compiled() : nullptr;
}

template <class Record>
const siblings::ProgramHead* HeadOrNull(const StageProgram<Record>& stage) {
    return stage != nullptr ? &stage->Compiled().head : nullptr;
}

// Keeps only the elements that the program reads, and renumbers them without gaps.
void KeepUsedElements(const ElementLayout& layout, u32 used, PipelineBlocks& blocks) {
    u32 count = 0;
    for (u32 rest = used; rest != 0; rest &= rest - 1)
        blocks.vertexElements.elements[count++] =
            layout.vertexElementsCommand.elements[std::countr_zero(rest)];
    blocks.vertexElements.header = CmdVertexElements::Header(count);

    blocks.instancing.count = 0;
    for (CmdVertexFetchInstancing command :
         std::span(layout.instancingCommands.commands, layout.instancingCommands.count)) {
        const u32 bit = 1u << command.Get(CmdVertexFetchInstancing::Element);
        if ((used & bit) == 0) continue;
        command.Set(CmdVertexFetchInstancing::Element, std::popcount(used & (bit - 1)));
        blocks.instancing.commands[blocks.instancing.count++] = command;
    }
}

void FitClipToPrograms(const GraphicsProgramState& programs, CmdClip& clip) {
    constexpr u32 LastViewport = 15;
    const siblings::ProgramHead* lastStage = nullptr;
    for (const siblings::ProgramHead* stage : {HeadOrNull(programs.mesh), HeadOrNull(programs.vertex),
                                               HeadOrNull(programs.domain), HeadOrNull(programs.geometry)}) {
        if (stage == nullptr) continue;
        lastStage = stage;
        if (stage->writesViewportIndex != 0) clip.Set(CmdClip::LastViewport, LastViewport);
    }
    if (lastStage != nullptr) clip.Set(CmdClip::IgnoresArrayIndex, lastStage->writesArrayIndex == 0);
    if (const CompiledPsProgram* pixel = CompiledOrNull(programs.pixel))
        clip.Set(CmdClip::InterpolatesLinearly, pixel->usesLinearInterpolation != 0);
}

// A pixel shader that writes only through views has to run even if the sample mask is 0.
u32 SampleMask(u32 given, const CmdPixelShaderExtra& pixel) {
    const bool runsForViews = pixel.Get(CmdPixelShaderExtra::AccessesViews) != 0 &&
                              pixel.Get(CmdPixelShaderExtra::WritesNoTarget) != 0;
    return given == 0 && runsForViews ? 1 : given;
}

PreparedBlend BlendThatProgramsExpect(const PipelineCreateArgs& arguments,
                                      const GraphicsProgramState& programs) {
    if (!programs.hasReplacedBlend) return arguments.blend->prepared;
    ddi::BlendDescription description = arguments.blend->description;
    RemoveNoOpBlending(description, {arguments.targetFormats, arguments.targetCount});
    return EncodeBlendState(description);
}

void WriteOnlyBoundTargets(u32 targetCount, PreparedBlend& blend) {
    bool writesTarget = false;
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) {
        TargetBlend& target = blend.blendStateTable.targets[i];
        if (i >= targetCount) target.Put(TargetBlend::KeptChannels, ddi::ColorChannel::All);
        writesTarget |= target.Get(TargetBlend::KeptChannels) != ddi::ColorChannel::All;
    }
    blend.pixelBlendCommand.Set(CmdPixelBlend::WritesTarget, writesTarget);
}

// Copies the first four entries to the last four, with blending off.
void MirrorTargets(BlendStateBlock& table) {
    constexpr u32 Half = ddi::MaxRenderTargets / 2;
    for (u32 i = 0; i < Half; ++i) {
        table.targets[Half + i] = table.targets[i];
        table.targets[Half + i].Set(TargetBlend::Blends, false);
    }
}

// Replaces a destination factor of the second source color by one, and its inverse by zero. The command gets
// the runtime's numbers for them, not the GPU's.
void ReplaceDestinationFactor(PreparedBlend& blend) {
    using Factor = TargetBlend::Factor;
    constexpr struct {
        u32 given, inTable, inCommand;
    } Replacements[] = {{Factor::SecondSourceColor, Factor::One, ddi::Blend::One},
                        {Factor::InverseSecondSourceColor, Factor::Zero, ddi::Blend::Zero}};
    TargetBlend& first = blend.blendStateTable.targets[0];
    for (const auto& replacement : Replacements) {
        if (first.Get(TargetBlend::Destination) != replacement.given) continue;
        first.Set(TargetBlend::Destination, replacement.inTable);
        blend.pixelBlendCommand.Set(CmdPixelBlend::Destination, replacement.inCommand);
    }
}

// Whether stencil values may depend on the result of the depth test.
bool StencilFollowsDepth(const CmdDepthStencil& command) {
    const auto isSet = [&](CmdDepthStencil::Field field) { return command.Get(field) != 0; };
    constexpr CmdDepthStencil::Face Front = CmdDepthStencil::Front, Back = CmdDepthStencil::Back;
    if (!isSet(CmdDepthStencil::TestsStencil) || !isSet(CmdDepthStencil::WritesStencil)) return false;
    return isSet(Front.pass) || isSet(Back.pass) || isSet(Front.depthFail) || isSet(Back.depthFail);
}

// Turns `<=` and `>=` depth tests into `<` and `>`, unless stencil values may depend on the test.
void MakeDepthTestStrict(CmdDepthStencil& command) {
    using Function = CmdDepthStencil::Function;
    if (command.Get(CmdDepthStencil::TestsDepth) == 0 || StencilFollowsDepth(command)) return;
    const u32 function = command.Get(CmdDepthStencil::DepthFunction);
    if (function == Function::LessEqual) command.Set(CmdDepthStencil::DepthFunction, Function::Less);
    if (function == Function::GreaterEqual) command.Set(CmdDepthStencil::DepthFunction, Function::Greater);
}

bool Adds(const ddi::TargetBlendDescription& target) {
    constexpr u32 One = ddi::Blend::One, Add = ddi::BlendOperation::Add;
    return target.blendEnable != 0 && target.source == One && target.destination == One &&
           target.operation == Add && target.sourceAlpha == One && target.destinationAlpha == One &&
           target.alphaOperation == Add;
}

}  // namespace

void EncodeVertexFetch(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                       PipelineBlocks& blocks) {
    if (arguments.stripCutValue == ddi::StripCut::At16Bits ||
        arguments.stripCutValue == ddi::StripCut::At32Bits) {
        blocks.vertexFetch.Put(CmdVertexFetch::CutsStrips, true);
        blocks.vertexFetch.Put(CmdVertexFetch::CutIndex,
                               arguments.stripCutValue == ddi::StripCut::At16Bits ? 0xFFFF : 0xFFFFFFFF);
    }
    const ElementLayout* layout = arguments.elementLayout;
    if (layout == nullptr) return;
    const u32 used = programs.vertex != nullptr ? programs.vertex->Compiled().usedElements : 0;
    if (used != 0) return KeepUsedElements(*layout, used, blocks);
    const CmdVertexElements& elements = layout->vertexElementsCommand;
    const InstancingCommands& instancing = layout->instancingCommands;
    blocks.vertexElements.header = elements.header;
    std::copy_n(elements.elements, elements.Count(), blocks.vertexElements.elements);
    blocks.instancing.count = instancing.count;
    std::copy_n(instancing.commands, instancing.count, blocks.instancing.commands);
}

bool EncodeRasterization(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                         PipelineBlocks& blocks) {
    if (const RasterizerState* state = arguments.rasterizer) {
        blocks.clip = state->clipCommand;
        blocks.raster = state->rasterCommand;
        blocks.triangleSetup = state->setupCommand;
    }
    FitClipToPrograms(programs, blocks.clip);

    const auto [count, quality] = arguments.samples;
    const u32 forcedSamples = blocks.raster.Get(CmdRaster::ForcedSamples);
    if (std::has_single_bit(count) && count <= 16)
        blocks.multisample.Put(CmdMultisample::Samples, std::countr_zero(count));
    if (count > 1 || forcedSamples > 1) blocks.raster.Set(CmdRaster::AntialiasesLines, false);
    blocks.sampleMask.Put(CmdSampleMask::Mask, SampleMask(arguments.sampleMask, blocks.pixelShaderExtra));

    const bool isCentered = arguments.rasterizer != nullptr && forcedSamples == 0 && quality != 0 &&
                            quality != ddi::SampleDescription::StandardPattern;
    if (isCentered) blocks.samplePattern = CmdSamplePattern::Centered();
    return isCentered;
}

void EncodePipelineBlendState(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                              PipelineBlocks& blocks) {
    if (arguments.blend == nullptr) return;
    PreparedBlend blend = BlendThatProgramsExpect(arguments, programs);
    if (!arguments.hasExtensionRequest) WriteOnlyBoundTargets(arguments.targetCount, blend);
    if (const CompiledPsProgram* pixel = CompiledOrNull(programs.pixel)) {
        if (pixel->mirrorsTargets != 0) MirrorTargets(blend.blendStateTable);
        if (pixel->replacesDestinationFactor != 0) ReplaceDestinationFactor(blend);
    }
    blocks.blendTable = blend.blendStateTable;
    blocks.pixelBlend = blend.pixelBlendCommand;
}

void EncodeDepthStencil(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs,
                        PipelineBlocks& blocks) {
    if (arguments.depthStencil == nullptr) return;
    blocks.depthStencil = arguments.depthStencil->prepared;
    blocks.depthStencil.shaderGivesReference =
        blocks.pixelShaderExtra.Get(CmdPixelShaderExtra::ComputesStencil);
    if (programs.pixel != nullptr && programs.pixel->Compiled().strictDepthTest != 0)
        MakeDepthTestStrict(blocks.depthStencil.command);
}

bool BlendsAdditively(const PipelineCreateArgs& arguments, const GraphicsProgramState& programs) {
    if (programs.vertex == nullptr || programs.vertex->Compiled().allowsAnyOrder == 0 ||
        arguments.blend == nullptr)
        return false;
    for (u32 i = 0; i < ddi::MaxRenderTargets; ++i) {
        if (!Adds(arguments.blend->description.Of(i))) return false;
    }
    if (arguments.depthStencilFormat == ddi::Format::Unknown || arguments.depthStencil == nullptr)
        return true;
    const CmdDepthStencil& command = arguments.depthStencil->prepared.command;
    return command.Get(CmdDepthStencil::WritesDepth) == 0 && command.Get(CmdDepthStencil::WritesStencil) == 0;
}

}  // namespace BRIVO
