#include "cmdlist/buffer_writes.h"
#include "cmdlist/bundle_entry.h"
#include "cmdlist/draw/draws.h"
#include "cmdlist/draw/input_assembly.h"
#include "cmdlist/draw/output_merger.h"
#include "cmdlist/draw/render_targets.h"
#include "cmdlist/draw/root_table_tracking.h"
#include "cmdlist/draw/stream_output.h"
#include "cmdlist/draw/view_instancing.h"
#include "cmdlist/draw/viewports.h"
#include "cmdlist/indirect/execute_indirect.h"
#include "cmdlist/minor_calls.h"
#include "cmdlist/protected_session.h"
#include "cmdlist/query/predication.h"
#include "cmdlist/query/queries.h"
#include "cmdlist/query/resolve_queries.h"
#include "cmdlist/reset_close.h"
#include "cmdlist/root_argument_entries.h"
#include "cmdlist/sample_positions.h"
#include "cmdlist/set_pipeline_state.h"
#include "cmdlist/transfer/aux_resolves.h"
#include "cmdlist/transfer/barriers.h"
#include "cmdlist/transfer/copies.h"
#include "cmdlist/transfer/resolves.h"
#include "cmdlist/transfer/target_clears.h"
#include "cmdlist/transfer/tile_copies.h"
#include "cmdlist/transfer/uav_clears.h"
#include "entry/slots.h"
#include "ml/meta_command.h"
#include "queue/present.h"

namespace BRIVO {

namespace {

using enum ddi::InterfaceVersion;

// A call that records into an open list.
template <auto Work>
ListEntries InLists() {
    return {RecordingEntry<Work>};
}

// A call that both lists and bundles can record. A bundle stores it with a copy of each ArrayArgument, and
// replays it into the list that executes the bundle.
template <auto Work, class... Arrays>
ListEntries InListsAndBundles() {
    return {RecordingEntry<Work>, ReplayedEntry<Work, Arrays...>};
}

// Calls that only check the handle: UnsupportedCommandListCall, NoOpCommandListCall.
const ListEntries IgnoredInLists{CommandListEntry<IgnoreCall>};
const ListEntries IgnoredInListsAndBundles{CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>};

// clang-format off
const CommandListSlot CommandListRows[] = {
    {0, "pfnCloseCommandList",
     {RecordingEntry<CloseCommandList>, BundleEntry<CloseBundle>}},
    {1, "pfnResetCommandList",
     {CommandListEntry<ResetCommandList>, BundleEntry<ResetBundle>},
     {{Interface30, CommandListEntry<ResetCommandList_v2>}}},
    {2, "pfnDrawInstanced", InListsAndBundles<DrawInstanced>()},
    {3, "pfnDrawIndexedInstanced", InListsAndBundles<DrawIndexedInstanced>()},
    {4, "pfnDispatch", InListsAndBundles<Dispatch>()},
    {5, "pfnClearUnorderedAccessViewUint", InLists<ClearUnorderedAccessViewUint>()},
    {6, "pfnClearUnorderedAccessViewFloat", InLists<ClearUnorderedAccessViewFloat>()},
    {7, "pfnClearRenderTargetView", InLists<ClearRenderTargetView>()},
    {8, "pfnClearDepthStencilView", InLists<ClearDepthStencilView>()},
    {9, "pfnDiscardResource", InLists<DiscardResource>()},
    {10, "pfnCopyTextureRegion", InLists<CopyTextureRegion>()},
    {11, "pfnResourceCopy", InLists<ResourceCopy>()},
    {12, "pfnCopyTiles", InLists<CopyTiles>()},
    {13, "pfnCopyBufferRegion", InLists<CopyBufferRegion>()},
    {14, "pfnResourceResolveSubresource", InLists<ResourceResolveSubresource>()},
    {15, "pfnExecuteBundle", InLists<ExecuteBundle>()},
    {16, "pfnExecuteIndirect", InListsAndBundles<ExecuteIndirect>()},
    {17, "pfnResourceBarrier",
     InLists<ResourceBarrier>(), {{Interface10, RecordingEntry<ResourceBarrier_v2>}}},
    {18, "pfnBlt", IgnoredInLists},
    {19, "pfnPresent", InLists<Present>(),
     {{Interface10, RecordingEntry<Present_v3>}, {Interface40, RecordingEntry<Present_v2>}}},
    {20, "pfnBeginQuery", InLists<BeginQuery>()},
    {21, "pfnEndQuery", InLists<EndQuery>()},
    {22, "pfnResolveQueryData", InLists<ResolveQueryData>()},
    {23, "pfnSetPredication", InLists<SetPredication>()},
    {24, "pfnIaSetTopology", InListsAndBundles<IaSetTopology>()},
    {25, "pfnRsSetViewports",
     InListsAndBundles<RsSetViewports, ArrayArgument<1, 0>>()},
    {26, "pfnRsSetScissorRects",
     InListsAndBundles<RsSetScissorRects, ArrayArgument<1, 0>>()},
    {27, "pfnOmSetBlendFactor",
     InListsAndBundles<OmSetBlendFactor, ArrayArgument<0, OneElement>>()},
    {28, "pfnOmSetStencilRef", InListsAndBundles<OmSetStencilRef>()},
    {29, "pfnSetPipelineState", InListsAndBundles<SetPipelineState>()},
    {30, "pfnSetDescriptorHeaps",
     {RecordingEntry<SetDescriptorHeaps>, BundleEntry<IgnoreBundledCall>}},
    {31, "pfnSetComputeRootSignature",
     InListsAndBundles<ForCompute<SetRootSignature>>()},
    {32, "pfnSetGraphicsRootSignature",
     InListsAndBundles<ForGraphics<SetRootSignature>>()},
    {33, "pfnSetComputeRootDescriptorTable",
     InListsAndBundles<ForCompute<WriteDescriptorTableRootArgument>>()},
    {34, "pfnSetGraphicsRootDescriptorTable",
     InListsAndBundles<SetGraphicsRootDescriptorTable>()},
    {35, "pfnSetComputeRoot32BitConstant",
     InListsAndBundles<ForCompute<SetRootConstant>>()},
    {36, "pfnSetGraphicsRoot32BitConstant",
     InListsAndBundles<ForGraphics<SetRootConstant>>()},
    {37, "pfnSetComputeRoot32BitConstants",
     InListsAndBundles<ForCompute<SetRootConstants>, ArrayArgument<2, 1>>()},
    {38, "pfnSetGraphicsRoot32BitConstants",
     InListsAndBundles<ForGraphics<SetRootConstants>, ArrayArgument<2, 1>>()},
    {39, "pfnSetComputeRootConstantBufferView",
     InListsAndBundles<ForCompute<SetRootView>>()},
    {40, "pfnSetGraphicsRootConstantBufferView",
     InListsAndBundles<ForGraphics<SetRootView>>()},
    {41, "pfnSetComputeRootShaderResourceView",
     InListsAndBundles<ForCompute<SetRootView>>()},
    {42, "pfnSetGraphicsRootShaderResourceView",
     InListsAndBundles<ForGraphics<SetRootView>>()},
    {43, "pfnSetComputeRootUnorderedAccessView",
     InListsAndBundles<ForCompute<SetRootView>>()},
    {44, "pfnSetGraphicsRootUnorderedAccessView",
     InListsAndBundles<ForGraphics<SetRootView>>()},
    {45, "pfnIaSetIndexBuffer",
     InListsAndBundles<IaSetIndexBuffer, ArrayArgument<0, OneElement>>()},
    {46, "pfnIaSetVertexBuffers",
     InListsAndBundles<IaSetVertexBuffers, ArrayArgument<2, 1>>()},
    {47, "pfnSoSetTargets", InListsAndBundles<SoSetTargets, ArrayArgument<2, 1>>()},
    {48, "pfnOmSetRenderTargets",
     InListsAndBundles<OmSetRenderTargets, ArrayArgument<1, RenderTargetHandleCount>, ArrayArgument<3, OneElement>>()},
    {49, "pfnSetMarker", InListsAndBundles<SetMarker>()},
    {50, "pfnClearRootArguments", {RecordingEntry<ClearRootArguments>, BundleEntry<IgnoreBundledCall>}},
    {51, "pfnAtomicCopyBuffer", InLists<AtomicCopyBuffer>()},
    {52, "pfnOmSetDepthBounds", IgnoredInListsAndBundles},
    {53, "pfnSetSamplePositions",
     InListsAndBundles<SetSamplePositions, ArrayArgument<2, SamplePositionCount>>()},
    {54, "pfnResourceResolveSubresourceRegion", InLists<ResourceResolveSubresourceRegion>()},
    {55, "pfnSetProtectedResourceSession",
     InListsAndBundles<SetProtectedSession>()},
    {56, "pfnWriteBufferImmediate",
     InListsAndBundles<WriteBufferImmediate, ArrayArgument<1, 0>, ArrayArgument<2, 0>>()},
    {57, "pfnSetViewInstanceMask", InListsAndBundles<SetViewInstanceMask>()},
    {58, "pfnInitializeMetaCommand", InLists<InitializeMetaCommand>()},
    {59, "pfnExecuteMetaCommand",
     InListsAndBundles<ExecuteMetaCommand, ArrayArgument<1, KeptParameterBytes>>()},
    {60, "pfnBuildRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {61, "pfnEmitRaytracingAccelerationStructurePostbuildInfo", InLists<IgnoredRaytracingCall>()},
    {62, "pfnCopyRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {63, "pfnSetPipelineState1", {CommandListEntry<SetPipelineState1>}},
    {64, "pfnDispatchRays", InLists<DispatchRays>()},
    {65, "pfnRsSetShadingRate", IgnoredInListsAndBundles},
    {66, "pfnRsSetShadingRateImage", IgnoredInListsAndBundles},
    {67, "pfnDispatchMesh", InListsAndBundles<DispatchMesh>()},
    {68, "NoOpHandleCall", IgnoredInLists},
    {69},  // empty in all tables
};
// clang-format on

}  // namespace

const std::span<const CommandListSlot> CommandListSlots = CommandListRows;

}  // namespace BRIVO
