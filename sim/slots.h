#pragma once

#include "ddi/barriers.h"
#include "ddi/clears.h"
#include "ddi/command_list.h"
#include "ddi/command_queue.h"
#include "ddi/copies.h"
#include "ddi/debug_allocations.h"
#include "ddi/descriptors.h"
#include "ddi/draws.h"
#include "ddi/indirect.h"
#include "ddi/meta_commands.h"
#include "ddi/pipeline_state.h"
#include "ddi/present.h"
#include "ddi/queries.h"
#include "ddi/rect.h"
#include "ddi/residency.h"
#include "ddi/resources.h"
#include "ddi/root_signature.h"
#include "ddi/shaders.h"
#include "ddi/state_objects.h"
#include "ddi/tiles.h"
#include "sim/slot.h"

// The runtime's list of the driver's entries: the number and the signature of each slot, in the order of the
// tables. What only earlier interfaces have follows at the end. The driver never includes this file, so a
// test fails if an entry is in the wrong place of the driver's tables.
//
//     list.Call(slot::Dispatch, 2, 3, 4);

namespace BRIVO {
struct DisplayModeArguments;
struct FenceArguments;
struct GammaCapsArguments;
struct PresentDurationArguments;
}  // namespace BRIVO

namespace slot {

// clang-format off

// The device-core table, as the newest interface has it.

// Formats
inline constexpr DeviceSlot<void(ddi::Format format, u32* support)> CheckFormatSupport{0};
inline constexpr DeviceSlot<void(ddi::Format format, u32 samples, u32 flags, u32* levels)> CheckMultisampleQualityLevels{1};
inline constexpr DeviceSlot<void(Handle resource, u32* packedMips, u32* tiles)> GetMipPacking{2};

// Fixed-function states
inline constexpr PrivateSizeSlot CalcPrivateElementLayoutSize{3};
inline constexpr DeviceSlot<void(const ddi::CreateElementLayoutArguments*, Handle)> CreateElementLayout{4};
inline constexpr DestroySlot DestroyElementLayout{5};
inline constexpr PrivateSizeSlot CalcPrivateBlendStateSize{6};
inline constexpr DeviceSlot<void(const ddi::BlendDescription*, Handle)> CreateBlendState{7};
inline constexpr DestroySlot DestroyBlendState{8};
inline constexpr PrivateSizeSlot CalcPrivateDepthStencilStateSize{9};
inline constexpr DeviceSlot<void(const ddi::DepthStencilDescription*, Handle)> CreateDepthStencilState{10};
inline constexpr DestroySlot DestroyDepthStencilState{11};
inline constexpr PrivateSizeSlot CalcPrivateRasterizerStateSize{12};
inline constexpr DeviceSlot<void(const ddi::RasterizerDescription*, Handle)> CreateRasterizerState{13};
inline constexpr DestroySlot DestroyRasterizerState{14};

// Shaders
inline constexpr DeviceSlot<std::size_t(const ddi::CreateShaderArguments*)> CalcPrivateShaderSize{15};
inline constexpr CreateShaderSlot CreateVertexShader{16};
inline constexpr CreateShaderSlot CreatePixelShader{17};
inline constexpr CreateShaderSlot CreateGeometryShader{18};
inline constexpr CreateShaderSlot CreateComputeShader{19};
inline constexpr PrivateSizeSlot CalcPrivateGeometryShaderWithStreamOutputSize{20};
inline constexpr DeviceSlot<void(const ddi::CreateStreamOutputShaderArguments*, Handle)> CreateGeometryShaderWithStreamOutput{21};
inline constexpr DeviceSlot<std::size_t(const ddi::CreateShaderArguments*)> CalcPrivateTessellationShaderSize{22};
inline constexpr CreateShaderSlot CreateHullShader{23};
inline constexpr CreateShaderSlot CreateDomainShader{24};
inline constexpr DestroySlot DestroyShader{25};

// Queues and allocators. From interface 40 on, the runtime's name for allocators is command pools.
inline constexpr PrivateSizeSlot CalcPrivateCommandQueueSize{26};
inline constexpr DeviceSlot<HRESULT(const ddi::CreateCommandQueueArguments*, Handle, u64 runtimeHandle)> CreateCommandQueue{27};
inline constexpr DestroySlot DestroyCommandQueue{28};
inline constexpr PrivateSizeSlot CalcPrivateCommandAllocatorSize{29};
inline constexpr DeviceSlot<HRESULT(const void* arguments, Handle)> CreateCommandAllocator{30};
inline constexpr DestroySlot DestroyCommandAllocator{31};
inline constexpr DeviceSlot<void(Handle allocator)> ResetCommandAllocator{32};

// Pipeline states
inline constexpr PrivateSizeSlot CalcPrivatePipelineStateSize{33};
inline constexpr DeviceSlot<HRESULT(const ddi::PipelineStateDescription*, Handle, u64 runtimeHandle)> CreatePipelineState{34};
inline constexpr DestroySlot DestroyPipelineState{35};

// Command lists
inline constexpr PrivateSizeSlot CalcPrivateCommandListSize{36};
inline constexpr DeviceSlot<HRESULT(const ddi::CreateCommandListArguments*, Handle, u64 runtimeHandle)> CreateCommandList{37};
inline constexpr DestroySlot DestroyCommandList{38};

// Fences
inline constexpr PrivateSizeSlot CalcPrivateFenceSize{39};
inline constexpr DeviceSlot<HRESULT(Handle, const BRIVO::FenceArguments*)> CreateFence{40};
inline constexpr DestroySlot DestroyFence{41};

// Descriptors
inline constexpr PrivateSizeSlot CalcPrivateDescriptorHeapSize{42};
inline constexpr DeviceSlot<HRESULT(const ddi::DescriptorHeapDescription*, Handle)> CreateDescriptorHeap{43};
inline constexpr DestroySlot DestroyDescriptorHeap{44};
inline constexpr DeviceSlot<u32(u32 heapType)> GetDescriptorSizeInBytes{45};
inline constexpr DeviceSlot<u64(Handle heap)> GetCpuDescriptorHandleForHeapStart{46};
inline constexpr DeviceSlot<u64(Handle heap)> GetGpuDescriptorHandleForHeapStart{47};
inline constexpr ViewSlot<ddi::ShaderResourceViewDescription> CreateShaderResourceView{48};
inline constexpr ViewSlot<ddi::ConstantBufferViewDescription> CreateConstantBufferView{49};
inline constexpr DeviceSlot<void(const ddi::CreateSamplerArguments*, u64 descriptor)> CreateSampler{50};
inline constexpr ViewSlot<ddi::UnorderedAccessViewDescription> CreateUnorderedAccessView{51};
inline constexpr ViewSlot<ddi::RenderTargetViewDescription> CreateRenderTargetView{52};
inline constexpr ViewSlot<ddi::DepthStencilViewDescription> CreateDepthStencilView{53};

// Root signatures
inline constexpr PrivateSizeSlot CalcPrivateRootSignatureSize{54};
inline constexpr DeviceSlot<HRESULT(const ddi::CreateRootSignatureArguments*, Handle)> CreateRootSignature{55};
inline constexpr DestroySlot DestroyRootSignature{56};

// Heaps and resources
inline constexpr DeviceSlot<HRESULT(Handle heap, void** address)> MapHeap{57};
inline constexpr DeviceSlot<void(Handle heap)> UnmapHeap{58};
inline constexpr DeviceSlot<ddi::HeapAndResourceSizes(const ddi::HeapDescription*, const ddi::CastableResourceDescription*, u64 session)> CalcPrivateHeapAndResourceSizes{59};
inline constexpr DeviceSlot<HRESULT(const ddi::HeapDescription*, Handle heap, u64 runtimeResource, ddi::CastableResourceDescription*, const ddi::ClearValue*, u64 session, Handle resource)> CreateHeapAndResource{60};
inline constexpr DeviceSlot<void(Handle heap, Handle resource)> DestroyHeapAndResource{61};
inline constexpr DeviceSlot<HRESULT(ddi::MakeObjectsResident*)> MakeResident{62};
inline constexpr DeviceSlot<HRESULT(const ddi::EvictObjects*)> Evict{63};
inline constexpr DeviceSlot<ddi::HeapAndResourceSizes(const ddi::OpenHeapAndResourceArguments*, u64 session)> CalcPrivateOpenedHeapAndResourceSizes{64};
inline constexpr DeviceSlot<HRESULT(const ddi::OpenHeapAndResourceArguments*, Handle heap, u64 runtimeResource, u64 session, Handle resource)> OpenHeapAndResource{65};

// Descriptor copies
inline constexpr DeviceSlot<void(u32 destinationCount, const u64* starts, const u32* sizes, u32 sourceCount, const u64*, const u32*, u32 heapType)> CopyDescriptors{66};
inline constexpr DeviceSlot<void(u32 count, u64 destination, u64 source, u32 heapType)> CopyDescriptorsSimple{67};

// Query heaps
inline constexpr PrivateSizeSlot CalcPrivateQueryHeapSize{68};
inline constexpr DeviceSlot<HRESULT(const ddi::QueryHeapDescription*, Handle)> CreateQueryHeap{69};
inline constexpr DestroySlot DestroyQueryHeap{70};

// Command signatures
inline constexpr PrivateSizeSlot CalcPrivateCommandSignatureSize{71};
inline constexpr DeviceSlot<HRESULT(const ddi::CommandSignatureDescription*, Handle)> CreateCommandSignature{72};
inline constexpr DestroySlot DestroyCommandSignature{73};

// Resource queries and offers
inline constexpr DeviceSlot<u64(Handle resource)> CheckResourceVirtualAddress{74};
inline constexpr DeviceSlot<void(const ddi::CastableResourceDescription*, u32 optimization, u32 alignment, u32 nodes, ddi::ResourceAllocationInfo*)> CheckResourceAllocationInfo{75};
inline constexpr DeviceSlot<void(Handle resource, u32 subresource, ddi::SubresourceInfo*)> CheckSubresourceInfo{76};
inline constexpr DeviceSlot<void(Handle resource, ddi::ResourceAllocationInfo*)> CheckExistingResourceAllocationInfo{77};
inline constexpr DeviceSlot<HRESULT(const ddi::OfferObjects*)> OfferResources{78};
inline constexpr DeviceSlot<HRESULT(ddi::ReclaimObjects*)> ReclaimResources{79};

// The rest of the oldest interface
inline constexpr DeviceSlot<u32()> GetImplicitPhysicalAdapterMask{80};
inline constexpr DeviceSlot<u32(const void* arguments)> GetPresentPrivateDriverDataSize{81};
inline constexpr DeviceSlot<void(u32 count, u32* map)> QueryNodeMap{82};
inline constexpr DeviceSlot<HRESULT(Handle pipeline, char16_t* buffer, std::size_t* size)> RetrieveShaderComment{83};
inline constexpr DeviceSlot<u32(Handle resource)> CheckResourceAllocationHandle{84};

// Pipeline libraries
inline constexpr PrivateSizeSlot CalcPrivatePipelineLibrarySize{85};
inline constexpr DeviceSlot<HRESULT(const ddi::CreatePipelineLibraryArguments*, Handle)> CreatePipelineLibrary{86};
inline constexpr DestroySlot DestroyPipelineLibrary{87};
inline constexpr DeviceSlot<HRESULT(Handle library, Handle pipeline, u32 index)> AddPipelineStateToLibrary{88};
inline constexpr DeviceSlot<u64(Handle library)> CalcSerializedLibrarySize{89};
inline constexpr DeviceSlot<HRESULT(Handle library, void* destination)> SerializeLibrary{90};

// Tools
inline constexpr DeviceSlot<void(ddi::TypedHandle, u32* rangeCount, ddi::DebugAddressRange*, u32* allocationCount, ddi::DebugAllocation*)> GetDebugAllocationInfo{91};

// The driver's command pools, which the runtime calls command recorders
inline constexpr PrivateSizeSlot CalcPrivateCommandPoolSize{92};
inline constexpr DeviceSlot<HRESULT(const void* arguments, Handle)> CreateCommandPool{93};
inline constexpr DestroySlot DestroyCommandPool{94};
inline constexpr DeviceSlot<void(Handle pool, Handle allocator)> SetObjectTargetPool{95};

// Scheduling groups, whose older name is protected sessions
inline constexpr PrivateSizeSlot CalcPrivateProtectedResourceSessionSize{96};
inline constexpr DeviceSlot<HRESULT(const void* arguments, Handle, u64 runtimeHandle)> CreateProtectedResourceSession{97};
inline constexpr DestroySlot DestroyProtectedResourceSession{98};

// Meta-commands
inline constexpr DeviceSlot<HRESULT(u32* count, ddi::MetaCommandDescription*)> EnumerateMetaCommands{99};
inline constexpr DeviceSlot<HRESULT(ddi::Guid, ddi::MetaCommandStage, u32* count, ddi::MetaCommandParameterDesc*)> EnumerateMetaCommandParameters{100};
inline constexpr DeviceSlot<std::size_t(ddi::Guid, u32 nodeMask, const void* parameters, std::size_t size)> CalcPrivateMetaCommandSize{101};
inline constexpr DeviceSlot<HRESULT(ddi::Guid, u32 nodeMask, const void* parameters, std::size_t size, Handle, u64 runtimeHandle)> CreateMetaCommand{102};
inline constexpr DestroySlot DestroyMetaCommand{103};
inline constexpr DeviceSlot<void(ddi::MetaCommandStage, u32 index, u64* size)> GetMetaCommandRequiredParameterInfo{104};  // the handle is the meta-command's

// State objects
inline constexpr PrivateSizeSlot CalcPrivateStateObjectSize{105};
inline constexpr DeviceSlot<HRESULT(const ddi::StateObjectDescription*, Handle, u64 runtimeHandle)> CreateStateObject{106};
inline constexpr DestroySlot DestroyStateObject{107};
inline constexpr DeviceSlot<void(const void* arguments, void* answer)> GetRaytracingAccelerationStructurePrebuildInfo{108};
inline constexpr DeviceSlot<u32(u32 kind, const void* identifier)> CheckDriverMatchingIdentifier{109};
inline constexpr DeviceSlot<const void*(Handle stateObject, const char16_t* name)> GetShaderIdentifier{110};
inline constexpr DeviceSlot<u32(Handle stateObject, const char16_t* name)> GetShaderStackSize{111};
inline constexpr DeviceSlot<u32(Handle stateObject)> GetPipelineStackSize{112};
inline constexpr DeviceSlot<void(Handle stateObject, u32 size)> SetPipelineStackSize{113};

// Later additions
inline constexpr DeviceSlot<void(u32 mode, u32 measurements, u32* needsMeasurements)> SetBackgroundProcessingMode{114};
inline constexpr PrivateSizeSlot CalcPrivateAddToStateObjectSize{115};
inline constexpr DeviceSlot<HRESULT(const ddi::AddToStateObjectArguments*, Handle, u64 runtimeHandle)> AddToStateObject{116};
inline constexpr DeviceSlot<void(const BRIVO::HandleRecord* sampled, const BRIVO::HandleRecord* feedback, u64 descriptor)> CreateSamplerFeedbackUnorderedAccessView{117};
inline constexpr CreateShaderSlot CreateAmplificationShader{118};
inline constexpr CreateShaderSlot CreateMeshShader{119};
inline constexpr DeviceSlot<std::size_t(const ddi::CreateShaderArguments*)> CalcPrivateMeshShaderSize{120};
inline constexpr DeviceSlot<void(u32)> ForwardDeviceUintToVideoModule{121};

// The command-list table, also for bundles.

// Opening and closing
inline constexpr ListSlot<void()> CloseCommandList{0};
inline constexpr ListSlot<void(const ddi::ResetCommandListArguments*)> ResetCommandList{1};

// Draws and dispatches
inline constexpr ListSlot<void(u32 vertices, u32 instances, u32 startVertex, u32 startInstance)> DrawInstanced{2};
inline constexpr ListSlot<void(u32 indices, u32 instances, u32 startIndex, i32 baseVertex, u32 startInstance)> DrawIndexedInstanced{3};
inline constexpr ListSlot<void(u32 x, u32 y, u32 z)> Dispatch{4};

// Clears
inline constexpr ListSlot<void(u64 gpuDescriptor, u64 cpuDescriptor, Handle resource, const u32* values, u32 rectCount, const ddi::Rect*)> ClearUnorderedAccessViewUint{5};
inline constexpr ListSlot<void(u64 gpuDescriptor, u64 cpuDescriptor, Handle resource, const f32* values, u32 rectCount, const ddi::Rect*)> ClearUnorderedAccessViewFloat{6};
inline constexpr ListSlot<void(u64 view, const f32* color, u32 rectCount, const ddi::Rect*)> ClearRenderTargetView{7};
inline constexpr ListSlot<void(u64 view, u32 flags, f32 depth, u8 stencil, u32 rectCount, const ddi::Rect*)> ClearDepthStencilView{8};
inline constexpr ListSlot<void(Handle resource, const ddi::DiscardRegion*)> DiscardResource{9};

// Copies and resolves
inline constexpr ListSlot<void(const ddi::BufferPlacement* destination, ddi::CopyKind, u32 x, u32 y, u32 z, const ddi::BufferPlacement* source, ddi::CopyKind, const ddi::Box*)> CopyTextureRegion{10};
inline constexpr ListSlot<void(Handle destination, Handle source)> ResourceCopy{11};
inline constexpr ListSlot<void(Handle tiled, const ddi::TileCoordinate*, const ddi::TileRegionSize*, Handle buffer, u64 offset, u32 flags)> CopyTiles{12};
inline constexpr ListSlot<void(ddi::BufferPlacement destination, ddi::BufferPlacement source, u64 size)> CopyBufferRegion{13};
inline constexpr ListSlot<void(Handle destination, u32 subresource, Handle source, u32 sourceSubresource, ddi::Format)> ResourceResolveSubresource{14};

// Bundles and indirect execution
inline constexpr ListSlot<void(Handle bundle)> ExecuteBundle{15};
inline constexpr ListSlot<void(Handle signature, u32 maximumCount, ddi::BufferPlacement arguments, ddi::BufferPlacement count)> ExecuteIndirect{16};

// Barriers and presents
inline constexpr ListSlot<void(u32 count, const ddi::ResourceBarrier*)> ResourceBarrier{17};
inline constexpr ListSlot<void(const void* description)> Blt{18};
inline constexpr ListSlot<void(Handle queue, const ddi::PresentDescription*, ddi::PresentOutput*, ddi::PresentContexts*, ddi::PresentHardwareQueues*)> Present{19};

// Queries
inline constexpr ListSlot<void(Handle heap, ddi::QueryType, u32 index)> BeginQuery{20};
inline constexpr ListSlot<void(Handle heap, ddi::QueryType, u32 index)> EndQuery{21};
inline constexpr ListSlot<void(Handle heap, ddi::QueryType, u32 first, u32 count, Handle buffer, u64 offset)> ResolveQueryData{22};
inline constexpr ListSlot<void(Handle buffer, u64 offset, ddi::PredicationOperation)> SetPredication{23};

// States
inline constexpr ListSlot<void(u32 topology)> IaSetTopology{24};
inline constexpr ListSlot<void(u32 count, const ddi::Viewport*)> RsSetViewports{25};
inline constexpr ListSlot<void(u32 count, const ddi::Rect*)> RsSetScissorRects{26};
inline constexpr ListSlot<void(const std::array<f32, 4>* factor)> OmSetBlendFactor{27};
inline constexpr ListSlot<void(u32 reference)> OmSetStencilRef{28};
inline constexpr ListSlot<void(Handle pipeline)> SetPipelineState{29};
inline constexpr ListSlot<void(u32 count, const Handle* heaps)> SetDescriptorHeaps{30};

// Root arguments
inline constexpr ListSlot<void(Handle signature)> SetComputeRootSignature{31};
inline constexpr ListSlot<void(Handle signature)> SetGraphicsRootSignature{32};
inline constexpr ListSlot<void(u32 parameter, u64 firstDescriptor)> SetComputeRootDescriptorTable{33};
inline constexpr ListSlot<void(u32 parameter, u64 firstDescriptor)> SetGraphicsRootDescriptorTable{34};
inline constexpr ListSlot<void(u32 parameter, u32 value, u32 offset)> SetComputeRoot32BitConstant{35};
inline constexpr ListSlot<void(u32 parameter, u32 value, u32 offset)> SetGraphicsRoot32BitConstant{36};
inline constexpr ListSlot<void(u32 parameter, u32 count, const u32* values, u32 offset)> SetComputeRoot32BitConstants{37};
inline constexpr ListSlot<void(u32 parameter, u32 count, const u32* values, u32 offset)> SetGraphicsRoot32BitConstants{38};
inline constexpr RootViewSlot SetComputeRootConstantBufferView{39};
inline constexpr RootViewSlot SetGraphicsRootConstantBufferView{40};
inline constexpr RootViewSlot SetComputeRootShaderResourceView{41};
inline constexpr RootViewSlot SetGraphicsRootShaderResourceView{42};
inline constexpr RootViewSlot SetComputeRootUnorderedAccessView{43};
inline constexpr RootViewSlot SetGraphicsRootUnorderedAccessView{44};

// Buffers and targets
inline constexpr ListSlot<void(const ddi::IndexBufferView*)> IaSetIndexBuffer{45};
inline constexpr ListSlot<void(u32 firstSlot, u32 count, const ddi::VertexBufferView*)> IaSetVertexBuffers{46};
inline constexpr ListSlot<void(u32 firstSlot, u32 count, const ddi::StreamOutputBufferView*)> SoSetTargets{47};
inline constexpr ListSlot<void(u32 count, const u64* targets, u32 isOneRange, const u64* depthStencil)> OmSetRenderTargets{48};

// Markers and later additions
inline constexpr ListSlot<void(u64 marker)> SetMarker{49};
inline constexpr ListSlot<void()> ClearRootArguments{50};
inline constexpr ListSlot<void(ddi::BufferPlacement destination, ddi::BufferPlacement source, u64 size)> AtomicCopyBuffer{51};
inline constexpr ListSlot<void(f32 minimum, f32 maximum)> OmSetDepthBounds{52};
inline constexpr ListSlot<void(u32 samplesPerPixel, u32 pixelCount, const ddi::SamplePosition*)> SetSamplePositions{53};
inline constexpr ListSlot<void(Handle destination, u32 subresource, u32 x, u32 y, Handle source, u32 sourceSubresource, const ddi::Rect*, ddi::Format, ddi::ResolveMode)> ResourceResolveSubresourceRegion{54};
inline constexpr ListSlot<void(u64 session)> SetProtectedResourceSession{55};
inline constexpr ListSlot<void(u32 count, const ddi::ImmediateWrite*, const ddi::ImmediateWriteMode*)> WriteBufferImmediate{56};
inline constexpr ListSlot<void(u32 mask)> SetViewInstanceMask{57};

// Meta-commands
inline constexpr MetaCommandSlot InitializeMetaCommand{58};
inline constexpr MetaCommandSlot ExecuteMetaCommand{59};

// Ray tracing
inline constexpr ListSlot<void(const void* arguments)> BuildRaytracingAccelerationStructure{60};
inline constexpr ListSlot<void(const void* arguments)> EmitRaytracingAccelerationStructurePostbuildInfo{61};
inline constexpr ListSlot<void(const void* arguments)> CopyRaytracingAccelerationStructure{62};
inline constexpr ListSlot<void(Handle stateObject)> SetPipelineState1{63};
inline constexpr ListSlot<void(const void* arguments)> DispatchRays{64};

// Shading rates and meshes
inline constexpr ListSlot<void(u32 rate, const u32* combiners)> RsSetShadingRate{65};
inline constexpr ListSlot<void(Handle image)> RsSetShadingRateImage{66};
inline constexpr ListSlot<void(u32 x, u32 y, u32 z)> DispatchMesh{67};
inline constexpr ListSlot<void(u32)> NoOpHandleCall{68};

// The queue's table.
inline constexpr QueueSlot<void(u32 count, const Handle* lists)> ExecuteCommandLists{0};
inline constexpr QueueSlot<void(Handle resource, u32 regionCount, const ddi::TileCoordinate* starts,
                                const ddi::TileRegionSize* sizes, Handle heap, u32 rangeCount, const u32* rangeFlags,
                                const u32* heapOffsets, const u32* tileCounts, u32 flags)> UpdateTileMappings{3};
inline constexpr QueueSlot<void(Handle destination, const ddi::TileCoordinate* start, Handle source,
                                const ddi::TileCoordinate* sourceStart, const ddi::TileRegionSize* size,
                                u32 flags)> CopyTileMappings{4};
inline constexpr QueueSlot<void(void* record)> InvalidateQueueOutputRecord{5};
inline constexpr QueueSlot<void(u64)> NoOpCommandQueueCall{6};

// The presentation table. These entries take no handle: the device is in their arguments.
inline constexpr PresentationSlot<HRESULT(const BRIVO::GammaCapsArguments*)> GetGammaCaps{1};
inline constexpr PresentationSlot<HRESULT(const BRIVO::DisplayModeArguments*)> SetDisplayMode{2};
inline constexpr PresentationSlot<HRESULT(BRIVO::PresentDurationArguments*)> CheckPresentDurationSupport{17};

// The table of extended features, whose older name is device options.
inline constexpr FeatureSlot<HRESULT(u32* count, u32* ids)> EnumerateDeviceOptions{0};
inline constexpr FeatureSlot<HRESULT(u32 id, u32* level, u32* value)> QueryDeviceOptionSupport{1};
inline constexpr FeatureSlot<HRESULT(u32 id, u32 value)> SetDeviceOption{2};
inline constexpr FeatureSlot<HRESULT(u32 id, const void* data, u32 size)> SetDeviceOptionData{3};

// The table of protected sessions, whose newer name is pass experiment. The two entries that select a command
// buffer take a list's handle.
inline constexpr PassSlot<std::size_t(const void* arguments)> CalcPrivateProtectedSessionSize{0};
inline constexpr PassSlot<HRESULT(const void* arguments, Handle)> CreateProtectedSessionStub{1};
inline constexpr PassSlot<void(Handle)> DestroyProtectedSessionStub{2};
inline constexpr PassSlot<void(u32 node, u32* count, u64* entries)> FillProtectedSessionSupportFlags{3};
inline constexpr PassSlot<void(Handle session, u32 flags)> EnsureCommandBufferSelectedWithFlags{4};
inline constexpr PassSlot<void(Handle session)> EnsureCommandBufferSelected{5};
inline constexpr PassSlot<u32()> ProtectedSessionQueryStub{6};

// The table of render passes, which belongs to command lists.
inline constexpr RenderPassSlot<void(u32)> NoOpTable20Entry0{0};
inline constexpr RenderPassSlot<void()> NoOpTable20Entry1{1};

// Only interface 2 has these four slots. There, the numbers of MapHeap and all later slots are higher by
// four, which Device takes into account.
inline constexpr CachedBlobSlot<HRESULT(u32, Handle pipeline, std::size_t* size, void** blob)> GetPipelineStateCachedBlob{57};
inline constexpr CachedBlobSlot<void(u64, void* blob)> FreePipelineStateCachedBlob{58};
inline constexpr CachedBlobSlot<std::size_t(u32 handleType, const void* description, const void* blob)> CalcPrivateCachedPipelineStateSize{59};
inline constexpr CachedBlobSlot<HRESULT(u32 handleType, const ddi::OlderCreatePipelineStateArguments*, const void* blob, Handle)> CreatePipelineStateFromCachedBlob{60};

// The forms that entries have in earlier interfaces, in the same order.
inline constexpr DeviceSlot<void(const ddi::OlderCreateShaderArguments*, Handle)> OlderCreateComputeShader{CreateComputeShader.number};
inline constexpr DeviceSlot<void(const u32* code, Handle rootSignature, Handle, u32 flags)> OldestCreateComputeShader{CreateComputeShader.number};
inline constexpr DeviceSlot<void(const u32* code, Handle rootSignature, Handle, const void* signatures, u32 flags)> OldestCreateVertexShader{CreateVertexShader.number};
inline constexpr DeviceSlot<void(const ddi::OlderCreateStreamOutputShaderArguments*, Handle)> OlderCreateGeometryShaderWithStreamOutput{CreateGeometryShaderWithStreamOutput.number};
inline constexpr DeviceSlot<void(const ddi::OldestCreateStreamOutputShaderArguments*, Handle, const void* signatures, u32 flags)> OldestCreateGeometryShaderWithStreamOutput{CreateGeometryShaderWithStreamOutput.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OlderCreateCommandQueueArguments*)> OlderCreateCommandQueue{CreateCommandQueue.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OlderCreateCommandAllocatorArguments*)> OlderCreateCommandAllocator{CreateCommandAllocator.number};
inline constexpr DeviceSlot<void()> OlderResetCommandAllocator{ResetCommandAllocator.number};  // the handle is the allocator's
inline constexpr DeviceSlot<HRESULT(const ddi::PipelineStateDescription*, Handle)> OlderCreatePipelineState{CreatePipelineState.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OlderCreatePipelineStateArguments*)> OldestCreatePipelineState{CreatePipelineState.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OlderCreateCommandListArguments*)> OlderCreateCommandList{CreateCommandList.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OlderCreateRootSignatureArguments*, Handle)> OlderCreateRootSignature{CreateRootSignature.number};
inline constexpr DeviceSlot<ddi::HeapAndResourceSizes(const ddi::HeapDescription*, const ddi::ResourceDescription*)> OlderCalcPrivateHeapAndResourceSizes{CalcPrivateHeapAndResourceSizes.number};
inline constexpr DeviceSlot<HRESULT(const ddi::HeapDescription*, Handle heap, u64 runtimeResource, ddi::ResourceDescription*, const ddi::ClearValue*, Handle resource)> OlderCreateHeapAndResource{CreateHeapAndResource.number};
inline constexpr DeviceSlot<HRESULT(const ddi::OpenHeapAndResourceArguments*, Handle heap, u64 runtimeResource, Handle resource)> OlderOpenHeapAndResource{OpenHeapAndResource.number};
inline constexpr DeviceSlot<void(const ddi::ResourceDescription*, u32 optimization, u32 alignment, u32 nodes, ddi::ResourceAllocationInfoV1*)> OlderCheckResourceAllocationInfo{CheckResourceAllocationInfo.number};
inline constexpr DeviceSlot<void(Handle resource, ddi::ResourceAllocationInfoV1*, u32* allocation)> OlderCheckExistingResourceAllocationInfo{CheckExistingResourceAllocationInfo.number};
inline constexpr ListSlot<void(const ddi::OlderResetCommandListArguments*)> OlderResetCommandList{ResetCommandList.number};
inline constexpr ListSlot<void(u32 count, const ddi::OlderResourceBarrier*)> OlderResourceBarrier{ResourceBarrier.number};
inline constexpr ListSlot<void(Handle queue, const ddi::PresentDescription*, void* output)> OlderPresent{Present.number};
// clang-format on

}  // namespace slot
