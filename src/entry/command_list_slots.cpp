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
ListEntries InListsAndBundles() {
    return {RecordingEntry<Work>, ReplayedEntry<Work, Arrays...>};
}

// Calls that only check the handle: UnsupportedCommandListCall, NoOpCommandListCall.
const ListEntries IgnoredInLists{CommandListEntry<IgnoreCall>};
const ListEntries IgnoredInListsAndBundles{CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>};

// clang-format off
const CommandListSlot CommandListRows[] = {
    {0, "CloseCommandList", {RecordingEntry<CloseCommandList>, BundleEntry<CloseBundle>}},
    {1, "ResetCommandList", {CommandListEntry<ResetCommandList>, BundleEntry<ResetBundle>},
     {{Interface30, CommandListEntry<ResetCommandList_v2>}}},
    {2, "DrawInstanced", InListsAndBundles<DrawInstanced>()},
    {3, "DrawIndexedInstanced", InListsAndBundles<DrawIndexedInstanced>()},
    {4, "Dispatch", InListsAndBundles<Dispatch>()},
    {5, "ClearUnorderedAccessViewUint", InLists<ClearUnorderedAccessViewUint>()},
    {6, "ClearUnorderedAccessViewFloat", InLists<ClearUnorderedAccessViewFloat>()},
    {7, "ClearRenderTargetView", InLists<ClearRenderTargetView>()},
    {8, "ClearDepthStencilView", InLists<ClearDepthStencilView>()},
    {9, "DiscardResource", InLists<DiscardResource>()},
    {10, "CopyTextureRegion", InLists<CopyTextureRegion>()},
    {11, "ResourceCopy", InLists<ResourceCopy>()},
    {12, "CopyTiles", InLists<CopyTiles>()},
    {13, "CopyBufferRegion", InLists<CopyBufferRegion>()},
    {14, "ResourceResolveSubresource", InLists<ResourceResolveSubresource>()},
    {15, "ExecuteBundle", InLists<ExecuteBundle>()},
    {16, "ExecuteIndirect", InListsAndBundles<ExecuteIndirect>()},
    {17, "ResourceBarrier", InLists<ResourceBarrier>(), {{Interface10, RecordingEntry<ResourceBarrier_v2>}}},
    {18, "Blt", IgnoredInLists},
    {19, "Present", InLists<Present>(),
     {{Interface10, RecordingEntry<Present_v3>}, {Interface40, RecordingEntry<Present_v2>}}},
    {20, "BeginQuery", InLists<BeginQuery>()},
    {21, "EndQuery", InLists<EndQuery>()},
    {22, "ResolveQueryData", InLists<ResolveQueryData>()},
    {23, "SetPredication", InLists<SetPredication>()},
    {24, "IaSetTopology", InListsAndBundles<IaSetTopology>()},
    {25, "RsSetViewports", InListsAndBundles<RsSetViewports, ArrayArgument<1, 0>>()},
    {26, "RsSetScissorRects", InListsAndBundles<RsSetScissorRects, ArrayArgument<1, 0>>()},
    {27, "OmSetBlendFactor", InListsAndBundles<OmSetBlendFactor, ArrayArgument<0, OneElement>>()},
    {28, "OmSetStencilRef", InListsAndBundles<OmSetStencilRef>()},
    {29, "SetPipelineState", InListsAndBundles<SetPipelineState>()},
    {30, "SetDescriptorHeaps", {RecordingEntry<SetDescriptorHeaps>, BundleEntry<IgnoreBundledCall>}},
    {31, "SetComputeRootSignature", InListsAndBundles<ForCompute<SetRootSignature>>()},
    {32, "SetGraphicsRootSignature", InListsAndBundles<ForGraphics<SetRootSignature>>()},
    {33, "SetComputeRootDescriptorTable", InListsAndBundles<ForCompute<WriteDescriptorTableRootArgument>>()},
    {34, "SetGraphicsRootDescriptorTable", InListsAndBundles<SetGraphicsRootDescriptorTable>()},
    {35, "SetComputeRoot32BitConstant", InListsAndBundles<ForCompute<SetRootConstant>>()},
    {36, "SetGraphicsRoot32BitConstant", InListsAndBundles<ForGraphics<SetRootConstant>>()},
    {37, "SetComputeRoot32BitConstants", InListsAndBundles<ForCompute<SetRootConstants>, ArrayArgument<2, 1>>()},
    {38, "SetGraphicsRoot32BitConstants", InListsAndBundles<ForGraphics<SetRootConstants>, ArrayArgument<2, 1>>()},
    {39, "SetComputeRootConstantBufferView", InListsAndBundles<ForCompute<SetRootView>>()},
    {40, "SetGraphicsRootConstantBufferView", InListsAndBundles<ForGraphics<SetRootView>>()},
    {41, "SetComputeRootShaderResourceView", InListsAndBundles<ForCompute<SetRootView>>()},
    {42, "SetGraphicsRootShaderResourceView", InListsAndBundles<ForGraphics<SetRootView>>()},
    {43, "SetComputeRootUnorderedAccessView", InListsAndBundles<ForCompute<SetRootView>>()},
    {44, "SetGraphicsRootUnorderedAccessView", InListsAndBundles<ForGraphics<SetRootView>>()},
    {45, "IaSetIndexBuffer", InListsAndBundles<IaSetIndexBuffer, ArrayArgument<0, OneElement>>()},
    {46, "IaSetVertexBuffers", InListsAndBundles<IaSetVertexBuffers, ArrayArgument<2, 1>>()},
    {47, "SoSetTargets", InListsAndBundles<SoSetTargets, ArrayArgument<2, 1>>()},
    {48, "OmSetRenderTargets", InListsAndBundles<OmSetRenderTargets, ArrayArgument<1, RenderTargetHandleCount>, ArrayArgument<3, OneElement>>()},
    {49, "SetMarker", InListsAndBundles<SetMarker>()},
    {50, "ClearRootArguments", InListsAndBundles<ClearRootArguments>()},
    {51, "AtomicCopyBuffer", InLists<AtomicCopyBuffer>()},
    {52, "OmSetDepthBounds", IgnoredInListsAndBundles},
    {53, "SetSamplePositions", InListsAndBundles<SetSamplePositions, ArrayArgument<2, SamplePositionCount>>()},
    {54, "ResourceResolveSubresourceRegion", InLists<ResourceResolveSubresourceRegion>()},
    {55, "SetProtectedResourceSession", InListsAndBundles<SetProtectedSession>()},
    {56, "WriteBufferImmediate", InListsAndBundles<WriteBufferImmediate, ArrayArgument<1, 0>, ArrayArgument<2, 0>>()},
    {57, "SetViewInstanceMask", InListsAndBundles<SetViewInstanceMask>()},
    {58, "InitializeMetaCommand", InLists<InitializeMetaCommand>()},
    {59, "ExecuteMetaCommand", InListsAndBundles<ExecuteMetaCommand, ArrayArgument<1, KeptParameterBytes>>()},
    {60, "BuildRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {61, "EmitRaytracingAccelerationStructurePostbuildInfo", InLists<IgnoredRaytracingCall>()},
    {62, "CopyRaytracingAccelerationStructure", InLists<IgnoredRaytracingCall>()},
    {63, "SetPipelineState1", {CommandListEntry<SetPipelineState1>}},
    {64, "DispatchRays", InLists<DispatchRays>()},
    {65, "RsSetShadingRate", IgnoredInListsAndBundles},
    {66, "RsSetShadingRateImage", IgnoredInListsAndBundles},
    {67, "DispatchMesh", InListsAndBundles<DispatchMesh>()},
    {68, "NoOpHandleCall", IgnoredInLists},
    {69},  // empty in all tables
};
// clang-format on

}  // namespace

const std::span<const CommandListSlot> CommandListSlots = CommandListRows;

}  // namespace BRIVO
