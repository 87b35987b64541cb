#include "cmdlist/draw/stencil_cache_mode.h"

#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

void EmitDrawSyncCommand(CommandList& list, bool isOptimized) {
    constexpr Field Mode{0, 5, 1}, ChangesMode{0, 21, 1};
    CommandBuffer& buffer = list.GetCurrentCommandBuffer();
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::DepthStall | CmdPipeFlush::DepthFlush};
    new (buffer) CmdRegisterWrite{.offset = Register::StencilCacheMode,
                                  .value = ChangesMode.Encode(true) | Mode.Encode(isOptimized)};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::WriteFlush};
    new (buffer) CmdPipeFlush{.flags = CmdPipeFlush::Stall};
    list.state.draws.isStencilCacheOptimized = isOptimized;
}

bool HasHierarchicalDepth(const CmdDepthBuffer& depth) {
    return depth.Get(CmdDepthBuffer::HasHierarchicalDepth) != 0 &&
           depth.Get(CmdDepthBuffer::Type) != CmdDepthBuffer::SurfaceType::Null;
}

// Whether the pixel shader is on, and no setting changes where or when it runs.
bool RunsPixelShaderNormally(const PipelineBlocks& blocks) {
    constexpr u32 NeverDispatched = 1, TestsBeforeShader = 2;
    return blocks.pixelShaderExtra.Get(CmdPixelShaderExtra::IsOn) != 0 &&
           blocks.pixelWindow.Get(CmdPixelWindow::ForcedDispatch) != NeverDispatched &&
           blocks.pixelWindow.Get(CmdPixelWindow::EarlyDepthStencil) != TestsBeforeShader &&
           blocks.raster.Get(CmdRaster::ForcedSamples) == 0;
}

bool UsesStencilLate(const PipelineBlocks& blocks, const RenderTargetSlots& targets) {
    const CmdDepthStencil& tests = blocks.depthStencil.command;
    const bool testsOwnReference = tests.Get(CmdDepthStencil::TestsStencil) != 0 &&
                                   blocks.pixelShaderExtra.Get(CmdPixelShaderExtra::ComputesStencil) != 0;
    const bool writes = tests.Get(CmdDepthStencil::WritesStencil) != 0 &&
                        targets.depth.Get(CmdDepthBuffer::WritesStencil) != 0;
    return targets.stencil.Get(CmdStencilBuffer::IsEnabled) != 0 && (testsOwnReference || writes);
}

// Whether pixels may be dropped by the pixel shader or after it.
bool MayDropPixels(const PipelineBlocks& blocks) {
    using Extra = CmdPixelShaderExtra;
    using Blend = BlendStateBlock::Common;
    const Extra& shader = blocks.pixelShaderExtra;
    const Blend& blend = blocks.blendTable.common;
    return (shader.Get(Extra::KillsPixels) | shader.Get(Extra::WritesCoverage) |
            shader.Get(Extra::ComputedDepth) | blend.Get(Blend::AlphaToCoverage) |
            blend.Get(Blend::TestsAlpha) | blocks.pixelWindow.Get(CmdPixelWindow::ForcesKill)) != 0;
}

}  // namespace

void BeginStencilCacheMode(CommandList& list) {
    if (list.device.adapter.profile.PixelShaderTracking &&
        (list.engines & ddi::CommandListEngines::Graphics) != 0)
        EmitDrawSyncCommand(list, false);
}

void UpdateStencilCacheOptimisation(CommandList& list, const GraphicsPipelineState& pipeline) {
    const ApplicationProfile& profile = list.device.adapter.profile;
    if (!profile.PixelShaderTracking) return;
    const DrawState& draws = list.state.draws;
    const bool isWanted = profile.PixelShaders.Counts(pipeline.hasTrackedPixelShader) &&
                          HasHierarchicalDepth(draws.targets.depth) &&
                          RunsPixelShaderNormally(pipeline.blocks) &&
                          UsesStencilLate(pipeline.blocks, draws.targets) && MayDropPixels(pipeline.blocks);
    if (isWanted != draws.isStencilCacheOptimized) EmitDrawSyncCommand(list, isWanted);
}

void LeaveStencilCacheMode(CommandList& list) {
    if (list.state.draws.isStencilCacheOptimized) EmitDrawSyncCommand(list, false);
}

}  // namespace BRIVO
