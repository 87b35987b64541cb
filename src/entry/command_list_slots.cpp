#include "cmdlist/buffer_writes.h"
#include "cmdlist/bundle_entry.h"
#include "cmdlist/minor_calls.h"
#include "cmdlist/protected_session.h"
#include "cmdlist/reset_close.h"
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
    {NotBuilt, NotBuilt},  // 4 Dispatch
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
    {NotBuilt, NotBuilt},  // 29 SetPipelineState
    {NotBuilt, NotBuilt},  // 30 SetDescriptorHeaps
    {NotBuilt, NotBuilt},  // 31 SetComputeRootSignature
    {NotBuilt, NotBuilt},  // 32 SetGraphicsRootSignature
    {NotBuilt, NotBuilt},  // 33 SetComputeRootDescriptorTable
    {NotBuilt, NotBuilt},  // 34 SetGraphicsRootDescriptorTable
    {NotBuilt, NotBuilt},  // 35 SetComputeRoot32BitConstant
    {NotBuilt, NotBuilt},  // 36 SetGraphicsRoot32BitConstant
    {NotBuilt, NotBuilt},  // 37 SetComputeRoot32BitConstants
    {NotBuilt, NotBuilt},  // 38 SetGraphicsRoot32BitConstants
    {NotBuilt, NotBuilt},  // 39 SetComputeRootConstantBufferView
    {NotBuilt, NotBuilt},  // 40 SetGraphicsRootConstantBufferView
    {NotBuilt, NotBuilt},  // 41 SetComputeRootConstantBufferView
    {NotBuilt, NotBuilt},  // 42 SetGraphicsRootConstantBufferView
    {NotBuilt, NotBuilt},  // 43 SetComputeRootConstantBufferView
    {NotBuilt, NotBuilt},  // 44 SetGraphicsRootUnorderedAccessView
    {NotBuilt, NotBuilt},  // 45 IaSetIndexBuffer
    {NotBuilt, NotBuilt},  // 46 IaSetVertexBuffers
    {NotBuilt, NotBuilt},  // 47 SoSetTargets
    {NotBuilt, NotBuilt},  // 48 OmSetRenderTargets
    {NotBuilt, NotBuilt},  // 49 SetMarker
    {NotBuilt, NotBuilt},  // 50 ClearRootArguments
    {RecordingEntry<AtomicCopyBuffer>},  // 51 AtomicCopyBuffer
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 52 UnsupportedCommandListCall
    {RecordingEntry<SetSamplePositions>, BundledEntry<SetSamplePositions, ArrayArgument<2, SamplePositionCount>>},  // 53 SetSamplePositions
    {NotBuilt},  // 54 ResourceResolveSubresourceRegion
    {RecordingEntry<SetProtectedSession>, BundledEntry<SetProtectedSession>},  // 55 SetProtectedResourceSession
    {RecordingEntry<WriteBufferImmediate>, BundledEntry<WriteBufferImmediate, ArrayArgument<1, 0>, ArrayArgument<2, 0>>},  // 56 WriteBufferImmediate
    {NotBuilt, NotBuilt},  // 57 SetViewInstanceMask
    {NotBuilt},  // 58 InitializeMetaCommand
    {NotBuilt, NotBuilt},  // 59 ExecuteMetaCommand
    {CommandListEntry<IgnoreCall>},  // 60 IgnoredRaytracingCall
    {CommandListEntry<IgnoreCall>},  // 61 IgnoredRaytracingCall
    {CommandListEntry<IgnoreCall>},  // 62 IgnoredRaytracingCall
    {CommandListEntry<SetPipelineState1>},  // 63 SetPipelineState1
    {NotBuilt},  // 64 DispatchRays
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 65 UnsupportedCommandListCall
    {CommandListEntry<IgnoreCall>, BundleEntry<IgnoreBundledCall>},  // 66 NoOpCommandListCall
    {NotBuilt, NotBuilt},  // 67 DispatchMesh
    {CommandListEntry<IgnoreCall>},  // 68 NoOpHandleCall
    {nullptr},  // 69 is empty in all tables
};
// clang-format on

}  // namespace

const std::span<const CommandListSlot> CommandListSlots = Slots;

}  // namespace BRIVO
