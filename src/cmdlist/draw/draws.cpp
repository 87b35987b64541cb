#include "cmdlist/draw/draws.h"

#include "cmdlist/binding_tables.h"
#include "cmdlist/draw/graphics_pipeline.h"
#include "cmdlist/draw/input_assembly.h"
#include "cmdlist/draw/output_merger.h"
#include "cmdlist/draw/render_targets.h"
#include "cmdlist/draw/stage_bindings.h"
#include "cmdlist/draw/stencil_cache_mode.h"
#include "cmdlist/draw/stream_output.h"
#include "cmdlist/draw/view_instancing.h"
#include "cmdlist/draw/viewports.h"
#include "cmdlist/sample_positions.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// One step before a draw: calls `Emit` if any of `Flags` is raised, and then clears them. `Emit` may raise
// the flags of later steps.
template <Dirty Flags, auto Emit>
[[gnu::always_inline]] inline void Flush(CommandList& list) {
    if (!list.state.dirty.Any(Flags)) return;
    if constexpr (std::is_invocable_v<decltype(Emit), CommandList&>) {
        Emit(list);
    } else {
        Emit(list, *list.state.draws.pipeline);
    }
    list.state.dirty.Clear(Flags);
}

bool HasPlainDraws(const Device& device) {
    return !device.switches.renewsPixelPushConstants && !device.switches.constantsNeedBindingTableCommand &&
           !device.adapter.profile.PixelShaderTracking && !device.adapter.instrumentation.IsAttached();
}

[[gnu::noinline]] void EmitConstantsOfAnyStages(CommandList& list) {
    const GraphicsPipelineState& pipeline = *list.state.draws.pipeline;
    if (list.state.dirty.Any(Dirty::StageBlocks)) PrepareStageConstants(list, pipeline);
    EmitPushConstants(list, pipeline);
    list.state.draws.isPlain = pipeline.isPlain && HasPlainDraws(list.device);
}

constexpr Dirty Constants = Dirty::GraphicsArguments | Dirty::StageBlocks | Dirty::PushConstants;

[[gnu::always_inline]] inline void FlushConstants(CommandList& list) {
    DirtyFlags& dirty = list.state.dirty;
    if (!dirty.Any(Constants)) return;
    if (dirty.Any(Dirty::GraphicsArguments)) UploadRootArguments(list);
    list.state.draws.isPlain ? PushRootArguments(list) : EmitConstantsOfAnyStages(list);
    dirty.Clear(Constants);
}

void FlushRenderTargets(CommandList& list) {
    if (list.state.dirty.Any(Dirty::RenderTargets) || ReadsThroughBindingTables(*list.state.draws.pipeline))
        MakeRoomForBindingTables(list);
    Flush<Dirty::RenderTargets, BindRenderTargets>(list);
}

// State that many draws change is written by FlushDrawState itself, the rest by ReissueDirtyState.
constexpr Dirty WrittenOften = Dirty::GraphicsPipeline | Dirty::GraphicsStateLost | Dirty::DepthStencil |
                               Dirty::IndexBuffer | Dirty::VertexBuffers | Dirty::FirstVertexBuffer |
                               Constants;
constexpr Dirty WrittenRarely = ReadByDraws - WrittenOften;

[[gnu::noinline]] void ReissueDirtyState(CommandList& list) {
    Flush<Dirty::SamplePattern, EmitSamplePattern>(list);
    Flush<Dirty::Topology, EmitTopology>(list);
    FlushRenderTargets(list);
    Flush<Dirty::Scissors, EncodeScissorState>(list);
    RefreshViewportState(list, *list.state.draws.pipeline);
    Flush<Dirty::Viewports, EncodeViewportState>(list);
    Flush<Dirty::BlendFactor, EmitBlendFactor>(list);
    Flush<Dirty::ViewInstances, ApplyViewInstancing>(list);
    if (list.state.dirty.Any(Dirty::StreamOutput)) EmitStreamOutputBuffers(list);
    Flush<Dirty::ClearColors, FlushDrawRecords>(list);
    Flush<Dirty::StencilCacheMode, UpdateStencilCacheOptimisation>(list);
}

[[gnu::always_inline]] inline bool FlushDrawState(CommandList& list, RootValues rootValues) {
    const DirtyFlags& dirty = list.state.dirty;
    if (list.state.draws.targets.hasFastClearsOfOtherFormats && dirty.Any(Dirty::RenderTargets)) [[unlikely]]
        ResolveFastClearsOfOtherFormats(list);
    if (dirty.Any(Dirty::GraphicsPipeline | Dirty::GraphicsStateLost)) {
        if (!FlushPipelineState(list, rootValues)) return false;
        if (!dirty.Any(ReadByDraws)) return true;
    }
    // Tables of constants may need a new chunk of the state heap, in which the targets must be bound again.
    if (dirty.Any(WrittenRarely) || ReadsThroughBindingTables(*list.state.draws.pipeline))
        ReissueDirtyState(list);
    Flush<Dirty::DepthStencil, EmitDepthStencil>(list);
    Flush<Dirty::IndexBuffer, EmitIndexBuffer>(list);
    Flush<Dirty::VertexBuffers | Dirty::FirstVertexBuffer, EmitVertexBuffers>(list);
    FlushConstants(list);
    return true;
}

}  // namespace

template <u32 Access>
void FlushAndDraw(CommandList& list, u32 vertices, u32 instances, u32 startVertex, u32 startInstance,
                  i32 baseVertex) {
    if (!FlushDrawState(list, RootValues::AsSet)) return;
    const auto draw = [&] {
        EmitDraw(list, Access, vertices, instances, startVertex, startInstance, baseVertex);
    };
    const DrawState& draws = list.state.draws;
    if (draws.pipeline->stepsByInstance && draws.views.count > 1) return DrawPerView(list, draw);
    draw();
}

template void FlushAndDraw<CmdDrawPrimitive::Sequential>(CommandList&, u32, u32, u32, u32, i32);
template void FlushAndDraw<CmdDrawPrimitive::Indexed>(CommandList&, u32, u32, u32, u32, i32);

bool PrepareDraw(CommandList& list, RootValues rootValues) {
    return FlushDrawState(list, rootValues);
}

void MakeRoomForBindingTables(CommandList& list, u32 moreEntries, u32 moreStates) {
    constexpr u32 EntriesOfAlignment = StateHeap::BindingTableAlignment / sizeof(u32);
    constexpr u32 Entries = PixelBindingTableEntries + (ConstantTables + 1) * EntriesOfAlignment;
    constexpr u32 States = PixelBindingTableEntries + ConstantTables * ConstantTableEntries;
    MakeRoomForSurfaceStates(list, Entries + moreEntries, States + moreStates);
}

void EmitGraphicsStageBindings(CommandList& list) {
    FlushRenderTargets(list);
    Flush<Dirty::ClearColors, FlushDrawRecords>(list);
    FlushConstants(list);
}

}  // namespace BRIVO
