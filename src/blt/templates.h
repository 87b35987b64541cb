#pragma once

#include <span>

#include "gpu/commands/draw_state.h"
#include "gpu/commands/pipeline.h"

// The 3D pipeline state that each family of built-in operations starts with.

namespace BRIVO {

// Turns off the counting of vertices, and all shaders but the pixel shader.
struct PipelineTemplate {
    u32 leadingFlush;  // the flags of a CmdPipeFlush before the commands, or 0
    bool flushNamesAddress;
    std::span<const u32> commands;
};

extern const PipelineTemplate BltPipelineStateTemplate;  // copies
extern const PipelineTemplate CopyTilesPipelineStateTemplate;
extern const PipelineTemplate ClearUavPipelineStateTemplate;
extern const PipelineTemplate ClearRtPipelineStateTemplate;
extern const PipelineTemplate FastClearPipelineStateTemplate;  // with its pixel shader
extern const PipelineTemplate ClearDsPipelineStateTemplate;    // with its pixel shader and the topology
extern const PipelineTemplate ResolvePipelineStateTemplate;
extern const PipelineTemplate AuxResolvePipelineStateTemplate;

// Flags of the flushes around work on a render target, and before work on a depth buffer.
inline constexpr u32 TargetFlush =
    CmdPipeFlush::GlobalAddress | CmdPipeFlush::Stall | CmdPipeFlush::RenderTargetFlush;
inline constexpr u32 DepthFlush =
    CmdPipeFlush::GlobalAddress | CmdPipeFlush::Stall | CmdPipeFlush::WriteData | CmdPipeFlush::DepthFlush;

inline constexpr CmdPixelWindow PixelWindowTemplate = [] {
    CmdPixelWindow window;
    window.Set(CmdPixelWindow::CountsPixels, false);
    return window;
}();

// The pixel-shader command without a kernel.
struct PixelShaderTemplate {
    // Dword 3
    static constexpr u32 Plain = 0x04000000, TwoSurfaces = 0x00040000;
    static constexpr u32 SingleFlow = CmdPixelShader::IsSingleFlow.Encode(true);
    // Dword 6
    static constexpr u32 FastClear = CmdPixelShader::FastClears.Encode(true);
    static constexpr u32 PartialResolve = CmdPixelShader::ResolveType.Encode(1);
    static constexpr u32 FullResolve = CmdPixelShader::ResolveType.Encode(3);
    static constexpr u32 Runs16Wide = CmdPixelShader::Runs16Wide.Encode(true);

    static constexpr CmdPixelShader Of(u32 execution, u32 dispatch = 0, u32 grfStart = 0) {
        constexpr u32 MaxThreads = 64;
        CmdPixelShader shader;
        shader.dwords[3] = Plain | execution;
        shader.dwords[6] = CmdPixelShader::Threads.Encode(MaxThreads - 1) | dispatch;
        shader.Put(CmdPixelShader::GrfStart, grfStart);
        return shader;
    }
};

inline constexpr CmdPixelShader ClearPixelShader = PixelShaderTemplate::Of(0);
// Copies and resolves
inline constexpr CmdPixelShader CopyPixelShader =
    PixelShaderTemplate::Of(PixelShaderTemplate::SingleFlow | PixelShaderTemplate::TwoSurfaces);
constexpr CmdPixelShader ResolveAuxPixelShader(bool isFull) {
    using T = PixelShaderTemplate;
    return T::Of(T::SingleFlow, (isFull ? T::FullResolve : T::PartialResolve) | T::Runs16Wide, 2);
}

inline constexpr CmdTopology RectangleTopology = [] {
    constexpr u32 RectangleList = 15;
    CmdTopology topology;
    topology.Put(CmdTopology::Topology, RectangleList);
    return topology;
}();

// The dynamic state, to which commands only point. It is the same for all families, except for the size of
// the viewport.
struct BuiltInDynamicState {
    BlendStateBlock blend;
    alignas(32) ScissorRectangle scissor;
    alignas(64) ClipViewport viewport;
    alignas(64) ColorCalculatorState colorCalculator;
    alignas(32) DepthRange depthRange;
};
static_assert(sizeof(BuiltInDynamicState) == 256 && offsetof(BuiltInDynamicState, scissor) == 96 &&
              offsetof(BuiltInDynamicState, viewport) == 128 &&
              offsetof(BuiltInDynamicState, depthRange) == 224);

extern const BuiltInDynamicState BltDynamicStateTemplate;

}  // namespace BRIVO
