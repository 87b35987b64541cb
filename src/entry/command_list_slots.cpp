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

// One that bundles keep too, with a copy of each ArrayArgument, and replay into the list that executes them.
template <auto Work, class... Arrays>
ListEntries InListsAndBundles(const char* bundleName) {
    return {RecordingEntry<Work>, ReplayedEntry<Work, Arrays...>, bundleName};
}

// Calls that only check the handle: UnsupportedCommandListCall, NoOpCommandListCall.
const ListEntries IgnoredInLists{CommandListEntry<IgnoreCall>};
ListEntries IgnoredInListsAndBundles(const char* bundleName) {
    return {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>, bundleName};
}

// clang-format off
const CommandListSlot CommandListRows[] = {
    {0, "pfnCloseCommandList",
     {RecordingEntry<CloseCommandList>, BundleEntry<CloseBundle>, "pfnBundleCloseCommandList"}},
    {1, "pfnResetCommandList",
     {CommandListEntry<ResetCommandList>, BundleEntry<ResetBundle>, "pfnBundleResetCommandList"},
     {{Interface30, CommandListEntry<ResetCommandList_v2>}}},
    {2, "pfnDrawInstanced", InListsAndBundles<DrawInstanced>("pfnBundleDrawInstanced")},
    {3, "pfnDrawIndexedInstanced", InListsAndBundles<DrawIndexedInstanced>("pfnBundleDrawIndexedInstanced")},
    {4, "pfnDispatch", InListsAndBundles<Dispatch>("pfnBundleDispatch")},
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
    {16, "pfnExecuteIndirect", InListsAndBundles<ExecuteIndirect>("pfnBundleExecuteIndirect")},
    {17, "pfnResourceBarrier",
     InLists<ResourceBarrier>(), {{Interface10, RecordingEntry<ResourceBarrier_v2>}}},
    {18, "pfnBlt", IgnoredInLists},
    {19, "pfnPresent", InLists<Present>(),
     {{Interface10, RecordingEntry<Present_v3>}, {Interface40, RecordingEntry<Present_v2>}}},
    {20, "pfnBeginQuery", InLists<BeginQuery>()},
    {21, "pfnEndQuery", InLists<EndQuery>()},
    {22, "pfnResolveQueryData", InLists<ResolveQueryData>()},
    {23, "pfnSetPredication", InLists<SetPredication>()},
    {24, "pfnIaSetTopology", InListsAndBundles<IaSetTopology>("pfnBundleIaSetTopology")},
    {25, "pfnRsSetViewports",
     InListsAndBundles<RsSetViewports, ArrayArgument<1, 0>>("pfnBundleRsSetViewports")},
    {26, "pfnRsSetScissorRects",
     InListsAndBundles<RsSetScissorRects, ArrayArgument<1, 0>>("pfnBundleRsSetScissorRects")},
    {27, "pfnOmSetBlendFactor",
     InListsAndBundles<OmSetBlendFactor, ArrayArgument<0, OneElement>>("pfnBundleOmSetBlendFactor")},
    {28, "pfnOmSetStencilRef", InListsAndBundles<OmSetStencilRef>("pfnBundleOmSetStencilRef")},
    {29, "pfnSetPipelineState", InListsAndBundles<SetPipelineState>("pfnBundleSetPipelineState")},
    {30, "pfnSetDescriptorHeaps",
     {RecordingEntry<SetDescriptorHeaps>, BundleEntry<IgnoreBundledCall>, "pfnBundleSetDescriptorHeaps"}},
    {31, "pfnSetComputeRootSignature",
     InListsAndBundles<ForCompute<SetRootSignature>>("pfnBundleSetComputeRootSignature")},
    {32, "pfnSetGraphicsRootSignature",
     InListsAndBundles<ForGraphics<SetRootSignature>>("pfnBundleSetGraphicsRootSignature")},
    {33, "pfnSetComputeRootDescriptorTable",
     InListsAndBundles<ForCompute<WriteDescriptorTableRootArgument>>("pfnBundleSetComputeRootDescriptorTable")},
    {34, "pfnSetGraphicsRootDescriptorTable",
     InListsAndBundles<SetGraphicsRootDescriptorTable>("pfnBundleSetGraphicsRootDescriptorTable")},
    {35, "pfnSetComputeRoot32BitConstant",
     InListsAndBundles<ForCompute<SetRootConstant>>("pfnBundleSetComputeRoot32BitConstant")},
    {36, "pfnSetGraphicsRoot32BitConstant",
     InListsAndBundles<ForGraphics<SetRootConstant>>("pfnBundleSetGraphicsRoot32BitConstant")},
    {37, "pfnSetComputeRoot32BitConstants",
     InListsAndBundles<ForCompute<SetRootConstants>, ArrayArgument<2, 1>>("pfnBundleSetComputeRoot32BitConstants")},
    {38, "pfnSetGraphicsRoot32BitConstants",
     InListsAndBundles<ForGraphics<SetRootConstants>, ArrayArgument<2, 1>>("pfnBundleSetGraphicsRoot32BitConstants")},
    {39, "pfnSetComputeRootConstantBufferView",
     InListsAndBundles<ForCompute<SetRootView>>("pfnBundleSetComputeRootConstantBufferView")},
    {40, "pfnSetGraphicsRootConstantBufferView",
     InListsAndBundles<ForGraphics<SetRootView>>("pfnBundleSetGraphicsRootConstantBufferView")},
    {41, "pfnSetComputeRootShaderResourceView",
     InListsAndBundles<ForCompute<SetRootView>>("pfnBundleSetComputeRootShaderResourceView")},
    {42, "pfnSetGraphicsRootShaderResourceView",
     InListsAndBundles<ForGraphics<SetRootView>>("pfnBundleSetGraphicsRootShaderResourceView")},
    {43, "pfnSetComputeRootUnorderedAccessView",
     InListsAndBundles<ForCompute<SetRootView>>("pfnBundleSetComputeRootUnorderedAccessView")},
    {44, "pfnSetGraphicsRootUnorderedAccessView",
     InListsAndBundles<ForGraphics<SetRootView>>("pfnBundleSetGraphicsRootUnorderedAccessView")},
    {45, "pfnIaSetIndexBuffer",
     InListsAndBundles<IaSetIndexBuffer, ArrayArgument<0, OneElement>>("pfnBundleIaSetIndexBuffer")},
    {46, "pfnIaSetVertexBuffers",
     InListsAndBundles<IaSetVertexBuffers, ArrayArgument<2, 1>>("pfnBundleIaSetVertexBuffers")},
    {47, "pfnSoSetTargets", InListsAndBundles<SoSetTargets, ArrayArgument<2, 1>>("pfnBundleSoSetTargets")},
    {48, "pfnOmSetRenderTargets",
     InListsAndBundles<OmSetRenderTargets, ArrayArgument<1, RenderTargetHandleCount>, ArrayArgument<3, OneElement>>("pfnBundleOmSetRenderTargets")},
    {49, "pfnSetMarker", InListsAndBundles<SetMarker>("pfnBundleSetMarker")},
    {50, "pfnClearRootArguments",
     {RecordingEntry<ClearRootArguments>, BundleEntry<IgnoreBundledCall>, "pfnBundleClearRootArguments"}},
    {51, "pfnAtomicCopyBuffer", InLists<AtomicCopyBuffer>()},
    {52, "pfnOmSetDepthBounds", IgnoredInListsAndBundles("pfnBundleOmSetDepthBounds")},
    {53, "pfnSetSamplePositions",
     InListsAndBundles<SetSamplePositions, ArrayArgument<2, SamplePositionCount>>("pfnBundleSetSamplePositions")},
    {54, "pfnResourceResolveSubresourceRegion", InLists<ResourceResolveSubresourceRegion>()},
    {55, "pfnSetProtectedResourceSession",
     InListsAndBundles<SetProtectedSession>("pfnBundleSetProtectedResourceSession")},
    {56, "pfnWriteBufferImmediate",
     InListsAndBundles<WriteBufferImmediate, ArrayArgument<1, 0>, ArrayArgument<2, 0>>("pfnBundleWriteBufferImmediate")},
    {57, "pfnSetViewInstanceMask", InListsAndBundles<SetViewInstanceMask>("pfnBundleSetViewInstanceMask")},
    {58, "pfnInitializeMetaCommand", InLists<InitializeMetaCommand>()},
    {59, "pfnExecuteMetaCommand",
     InListsAndBundles<ExecuteMetaCommand, ArrayArgument<1, KeptParameterBytes>>("pfnBundleExecuteMetaCommand")},
    {60, "pfnBuildRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {61, "pfnEmitRaytracingAccelerationStructurePostbuildInfo", InLists<IgnoredRaytracingCall>()},
    {62, "pfnCopyRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {63, "pfnSetPipelineState1", {CommandListEntry<SetPipelineState1>}},
    {64, "pfnDispatchRays", InLists<DispatchRays>()},
    {65, "pfnRsSetShadingRate", IgnoredInListsAndBundles("pfnBundleRsSetShadingRate")},
    {66, "pfnRsSetShadingRateImage", IgnoredInListsAndBundles("pfnBundleRsSetShadingRateImage")},
    {67, "pfnDispatchMesh", InListsAndBundles<DispatchMesh>("pfnBundleDispatchMesh")},
    {68, "NoOpHandleCall", IgnoredInLists},
    {69},  // empty in all tables
};
// clang-format on

}  // namespace

const std::span<const CommandListSlot> CommandListSlots = CommandListRows;

}  // namespace BRIVO
