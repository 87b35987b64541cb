#include "cmdlist/draw/draws.h"

#include "cmdlist/binding_tables.h"
#include "cmdlist/draw/graphics_pipeline.h"
#include "cmdlist/draw/input_assembly.h"
#include "cmdlist/draw/instrumented_shaders.h"
#include "cmdlist/draw/output_merger.h"
#include "cmdlist/draw/render_targets.h"
#include "cmdlist/draw/stage_bindings.h"
#include "cmdlist/draw/stencil_cache_mode.h"
#include "cmdlist/draw/stream_output.h"
#include "cmdlist/draw/view_instancing.h"
#include "cmdlist/draw/viewports.h"
#include "cmdlist/sample_positions.h"
#include "cmdlist/transfer/barriers.h"
#include "core/adapter.h"
#include "pipeline/graphics_pipeline_state.h"

namespace BRIVO {

namespace {

// One step in front of a draw. It may raise the flags of later ones.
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

bool FlushPipelineState(CommandList& list, RootValues rootValues) {
    const GraphicsPipelineState* pipeline = AsGraphics(list.state.pipeline);
    if (pipeline == nullptr) return false;
    const bool mayBeReplaced = pipeline->MayBeReplaced();
    if (mayBeReplaced) [[unlikely]]
        pipeline = AsGraphics(&SelectPipelineVariant(list, *pipeline, rootValues));
    list.SwitchCommandBuffer(BufferKind::Graphics);
    EmitGraphicsPipelineState(list, *pipeline);

    // The flag stays raised where every draw has to come this way.
    if (list.device.adapter.instrumentation.IsAttached()) [[unlikely]] {
        list.state.dirty.Set(Dirty::GraphicsPipeline);
        InstrumentDraw(list, *pipeline);
    } else if (!mayBeReplaced) {
        list.state.dirty.Clear(Dirty::GraphicsPipeline);
    }
    return true;
}

// All binding tables of a draw have to lie in one chunk of the state heap. In a new one they are all written.
void MakeRoomForBindingTables(CommandList& list) {
    constexpr u32 EntriesOfAlignment = 8;
    MakeRoomForSurfaceStates(list, PixelBindingTableEntries + (ConstantTables + 1) * EntriesOfAlignment,
                             RenderTargetSlots::Most + ConstantTables * ConstantTableEntries);
}

constexpr Dirty Constants = Dirty::GraphicsArguments | Dirty::StageBlocks | Dirty::PushConstants;

[[gnu::always_inline]] inline void FlushConstants(CommandList& list) {
    DirtyFlags& dirty = list.state.dirty;
    if (!dirty.Any(Constants)) return;
    const GraphicsPipelineState& pipeline = *list.state.draws.pipeline;
    if (dirty.Any(Dirty::GraphicsArguments)) UploadRootArguments(list);
    if (dirty.Any(Dirty::StageBlocks) && pipeline.stagesWithConstants != 0)
        PrepareStageConstants(list, pipeline);
    EmitPushConstants(list, pipeline);
    dirty.Clear(Constants);
}

void FlushRenderTargets(CommandList& list) {
    if (list.state.dirty.Any(Dirty::RenderTargets) || ReadsThroughBindingTables(*list.state.draws.pipeline))
        MakeRoomForBindingTables(list);
    Flush<Dirty::RenderTargets, BindRenderTargets>(list);
}

// What few draws change.
constexpr Dirty Seldom = Dirty::SamplePattern | Dirty::Topology | Dirty::RenderTargets | Dirty::Scissors |
                         Dirty::Viewports | Dirty::BlendFactor | Dirty::ViewInstances | Dirty::StreamOutput |
                         Dirty::ClearColors | Dirty::StencilCacheMode;

[[gnu::noinline]] void FlushSeldomState(CommandList& list) {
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
    FlushPendingBarriers(list);
    const DirtyFlags& dirty = list.state.dirty;
    if (dirty.Any(Dirty::GraphicsPipeline | Dirty::GraphicsStateLost) &&
        !FlushPipelineState(list, rootValues))
        return false;
    // Constants in binding tables may take the state heap to another chunk, and the render targets with it.
    if (dirty.Any(Seldom) || ReadsThroughBindingTables(*list.state.draws.pipeline)) FlushSeldomState(list);
    Flush<Dirty::DepthStencil, EmitDepthStencil>(list);
    Flush<Dirty::IndexBuffer, EmitIndexBuffer>(list);
    Flush<Dirty::VertexBuffers | Dirty::FirstVertexBuffer, EmitVertexBuffers>(list);
    FlushConstants(list);
    return true;
}

[[gnu::always_inline]] inline void EmitDraw(CommandList& list, u32 access, u32 vertices, u32 instances,
                                            u32 startVertex, u32 startInstance, i32 baseVertex) {
    instances *= list.state.draws.views.count;
    new (list.streams[BufferKind::Graphics]) CmdDrawPrimitive{
        CmdDrawPrimitive::Predicated, access, vertices, startVertex, instances, startInstance, baseVertex};
}

// Out of line, so that a draw without changes saves no register.
template <u32 Access>
[[gnu::noinline]] void DrawBehindChanges(CommandList& list, u32 vertices, u32 instances, u32 startVertex,
                                         u32 startInstance, i32 baseVertex) {
    if (FlushDrawState(list, RootValues::AsSet))
        EmitDraw(list, Access, vertices, instances, startVertex, startInstance, baseVertex);
}

template <u32 Access>
void Draw(CommandList& list, u32 vertices, u32 instances, u32 startVertex, u32 startInstance,
          i32 baseVertex) {
    if (vertices == 0 || instances == 0) return;
    if (list.state.dirty.Any(ReadByDraws) ||
        !list.streams[BufferKind::Graphics].HasRoom(sizeof(CmdDrawPrimitive)))
        return DrawBehindChanges<Access>(list, vertices, instances, startVertex, startInstance, baseVertex);
    EmitDraw(list, Access, vertices, instances, startVertex, startInstance, baseVertex);
}

}  // namespace

void DrawInstanced(CommandList& list, u32 vertices, u32 instances, u32 startVertex, u32 startInstance) {
    Draw<CmdDrawPrimitive::Sequential>(list, vertices, instances, startVertex, startInstance, 0);
}

void DrawIndexedInstanced(CommandList& list, u32 indices, u32 instances, u32 startIndex, i32 baseVertex,
                          u32 startInstance) {
    Draw<CmdDrawPrimitive::Indexed>(list, indices, instances, startIndex, startInstance, baseVertex);
}

bool PrepareDraw(CommandList& list, RootValues rootValues) {
    return FlushDrawState(list, rootValues);
}

void EmitGraphicsStageBindings(CommandList& list) {
    FlushRenderTargets(list);
    Flush<Dirty::ClearColors, FlushDrawRecords>(list);
    FlushConstants(list);
}

}  // namespace BRIVO
