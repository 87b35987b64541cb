#include "cmdlist/buffer_writes.h"
#include "cmdlist/bundle_entry.h"
#include "cmdlist/minor_calls.h"
#include "cmdlist/protected_session.h"
#include "cmdlist/reset_close.h"
#include "cmdlist/root_argument_entries.h"
#include "cmdlist/sample_positions.h"
#include "entry/slots.h"

namespace BRIVO {

namespace {

constexpr auto NotBuilt = CommandListEntryNotBuilt;

// clang-format off
const CommandListSlot Slots[] = {
    {RecordingEntry<CloseCommandList>, BundleEntry<CloseBundle>},  // 0 CloseCommandList
    {CommandListEntry<ResetCommandList>, BundleEntry<ResetBundle>, {{0xC001E, CommandListEntry<ResetCommandListWithAllocator>}}},  // 1 ResetCommandList
    {NotBuilt, NotBuilt},  // 2 DrawInstanced
    {NotBuilt, NotBuilt},  // 3 DrawIndexedInstanced
    {RecordingEntry<Dispatch>, ReplayedEntry<Dispatch>},  // 4
    {NotBuilt},  // 5 ClearUnorderedAccessViewUint
    {NotBuilt},  // 6 ClearUnorderedAccessViewFloat
    {NotBuilt},  // 7 ClearRenderTargetView
    {NotBuilt},  // 8 ClearDepthStencilView
    {NotBuilt},  // 9 DiscardResource
    {NotBuilt},  // 10 CopyTextureRegion
    {NotBuilt},  // 11 ResourceCopy
    {NotBuilt},  // 12 CopyTiles
    {NotBuilt},  // 13 CopyBufferRegion
    {NotBuilt},  // 14 ResourceResolveSubresource
    {RecordingEntry<ExecuteBundle>},  // 15 ExecuteBundle
    {NotBuilt, NotBuilt},  // 16 ExecuteIndirect
    {NotBuilt, nullptr, {{0xC000A, NotBuilt}}},  // 17 ResourceBarrier
    {NotBuilt},  // 18 Blt
    {NotBuilt, nullptr, {{0xC000A, NotBuilt}, {0xC0028, NotBuilt}}},  // 19 Present
    {NotBuilt},  // 20 BeginQuery
    {NotBuilt},  // 21 EndQuery
    {NotBuilt},  // 22 ResolveQueryData
    {NotBuilt},  // 23 SetPredication
    {NotBuilt, NotBuilt},  // 24 IaSetTopology
    {NotBuilt, NotBuilt},  // 25 RsSetViewports
    {NotBuilt, NotBuilt},  // 26 RsSetScissorRects
    {NotBuilt, NotBuilt},  // 27 OmSetBlendFactor
    {NotBuilt, NotBuilt},  // 28 OmSetStencilRef
    {RecordingEntry<SetPipelineState>, ReplayedEntry<SetPipelineState>},  // 29
    {RecordingEntry<SetDescriptorHeaps>, BundleEntry<IgnoreBundledCall>},  // 30
    {RecordingEntry<ForCompute<SetRootSignature>>, ReplayedEntry<ForCompute<SetRootSignature>>},  // 31
    {RecordingEntry<ForGraphics<SetRootSignature>>, ReplayedEntry<ForGraphics<SetRootSignature>>},  // 32
    {RecordingEntry<ForCompute<SetRootTable>>, ReplayedEntry<ForCompute<SetRootTable>>},  // 33
    {RecordingEntry<ForGraphics<SetRootTable>>, ReplayedEntry<ForGraphics<SetRootTable>>},  // 34
    {RecordingEntry<ForCompute<SetRootConstant>>, ReplayedEntry<ForCompute<SetRootConstant>>},  // 35
    {RecordingEntry<ForGraphics<SetRootConstant>>, ReplayedEntry<ForGraphics<SetRootConstant>>},  // 36
    {RecordingEntry<ForCompute<SetRootConstants>>, ReplayedEntry<ForCompute<SetRootConstants>, ArrayArgument<2, 1>>},  // 37
    {RecordingEntry<ForGraphics<SetRootConstants>>, ReplayedEntry<ForGraphics<SetRootConstants>, ArrayArgument<2, 1>>},  // 38
    {RecordingEntry<ForCompute<SetRootView>>, ReplayedEntry<ForCompute<SetRootView>>},  // 39
    {RecordingEntry<ForGraphics<SetRootView>>, ReplayedEntry<ForGraphics<SetRootView>>},  // 40
    {RecordingEntry<ForCompute<SetRootView>>, ReplayedEntry<ForCompute<SetRootView>>},  // 41
    {RecordingEntry<ForGraphics<SetRootView>>, ReplayedEntry<ForGraphics<SetRootView>>},  // 42
    {RecordingEntry<ForCompute<SetRootView>>, ReplayedEntry<ForCompute<SetRootView>>},  // 43
    {RecordingEntry<ForGraphics<SetRootView>>, ReplayedEntry<ForGraphics<SetRootView>>},  // 44
    {NotBuilt, NotBuilt},  // 45 IaSetIndexBuffer
    {NotBuilt, NotBuilt},  // 46 IaSetVertexBuffers
    {NotBuilt, NotBuilt},  // 47 SoSetTargets
    {NotBuilt, NotBuilt},  // 48 OmSetRenderTargets
    {RecordingEntry<SetMarker>, ReplayedEntry<SetMarker>},  // 49
    {RecordingEntry<ClearRootArguments>, ReplayedEntry<ClearRootArguments>},  // 50
    {RecordingEntry<AtomicCopyBuffer>},  // 51 AtomicCopyBuffer
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 52 UnsupportedCommandListCall
    {RecordingEntry<SetSamplePositions>, ReplayedEntry<SetSamplePositions, ArrayArgument<2, SamplePositionCount>>},  // 53 SetSamplePositions
    {NotBuilt},  // 54 ResourceResolveSubresourceRegion
    {RecordingEntry<SetProtectedSession>, ReplayedEntry<SetProtectedSession>},  // 55 SetProtectedResourceSession
    {RecordingEntry<WriteBufferImmediate>, ReplayedEntry<WriteBufferImmediate, ArrayArgument<1, 0>, ArrayArgument<2, 0>>},  // 56 WriteBufferImmediate
    {NotBuilt, NotBuilt},  // 57 SetViewInstanceMask
    {NotBuilt},  // 58 InitializeMetaCommand
    {NotBuilt, NotBuilt},  // 59 ExecuteMetaCommand
    {CommandListEntry<IgnoreCall>},  // 60 IgnoredRaytracingCall
    {CommandListEntry<IgnoreCall>},  // 61 IgnoredRaytracingCall
    {CommandListEntry<IgnoreCall>},  // 62 IgnoredRaytracingCall
    {CommandListEntry<SetPipelineState1>},  // 63 SetPipelineState1
    {RecordingEntry<DispatchRays>},  // 64
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 65 UnsupportedCommandListCall
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 66 NoOpCommandListCall
    {RecordingEntry<DispatchMesh>, ReplayedEntry<DispatchMesh>},  // 67
    {CommandListEntry<IgnoreCall>},  // 68 NoOpHandleCall
    {nullptr},  // 69 is empty in all tables
};
// clang-format on

}  // namespace

const std::span<const CommandListSlot> CommandListSlots = Slots;

}  // namespace BRIVO
