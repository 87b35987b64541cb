#include "cmdlist/command_allocator.h"
#include "cmdlist/query/query_heap.h"
#include "descriptors/descriptor_copy.h"
#include "descriptors/descriptor_heap.h"
#include "descriptors/shader_views.h"
#include "descriptors/target_views.h"
#include "entry/device/command_lists.h"
#include "entry/device/command_queues.h"
#include "entry/device/command_signatures.h"
#include "entry/device/debug_allocations.h"
#include "entry/device/descriptor_entries.h"
#include "entry/device/device_options.h"
#include "entry/device/entry.h"
#include "entry/device/fence.h"
#include "entry/device/fixed_states.h"
#include "entry/device/format_queries.h"
#include "entry/device/heap_mapping.h"
#include "entry/device/heap_resource_entries.h"
#include "entry/device/meta_commands.h"
#include "entry/device/node_map.h"
#include "entry/device/pipeline_libraries.h"
#include "entry/device/pipeline_states.h"
#include "entry/device/query_heaps.h"
#include "entry/device/residency.h"
#include "entry/device/resource_queries.h"
#include "entry/device/root_signatures.h"
#include "entry/device/sampler_entries.h"
#include "entry/device/shader_comments.h"
#include "entry/device/shaders.h"
#include "entry/device/state_objects.h"
#include "entry/slots.h"
#include "pipeline/command_signature.h"
#include "pipeline/pipeline_library.h"
#include "pipeline/pipeline_state.h"
#include "pipeline/root_signature.h"
#include "pipeline/state_object.h"
#include "queue/command_queue.h"

namespace BRIVO {

namespace {

using enum OnFailure;
using enum ddi::ShaderKind;
using enum ddi::InterfaceVersion;

void NoOpHandleCall(HandleRecord*) {}

constexpr LastVersion LastWithoutCasts{Interface80, 7};

// The row of an entry that creates shaders. The older forms are the same for all graphics stages.
template <std::size_t Number, ddi::ShaderKind Kind>
Slot ShaderRow(const char* name) {
    return Row<Number>(name, Entry<Report, CreateShader<Kind>>,
                       Until{Interface2, OwnEntry<Report, CreateShader_v3<Kind>>},
                       Until{Interface10, OwnEntry<Report, CreateShader_v2<Kind>>});
}

// clang-format off
const Slot DeviceCoreRows[] = {
    // Formats
    Row<0>("pfnCheckFormatSupport", Entry<Report, CheckFormatSupport>),
    Row<1>("pfnCheckMultisampleQualityLevels", Entry<Report, CheckMultisampleQualityLevels>),
    Row<2>("pfnGetMipPacking", Entry<Report, GetMipPacking>),

    // Fixed-function states
    Row<3>("pfnCalcPrivateElementLayoutSize", Entry<Report, PrivateSize>,
        Until{Interface2, OwnEntry<Report, OwnPrivateSize>}),
    Row<4>("pfnCreateElementLayout", Entry<Report, CreateElementLayout>,
        Until{Interface2, OwnEntry<Report, CreateElementLayout>}),
    Row<5>("pfnDestroyElementLayout", Entry<Report, Destroy<ElementLayout>>),
    Row<6>("pfnCalcPrivateBlendStateSize", Entry<Report, PrivateSize>,
        Until{Interface2, OwnEntry<Report, OwnPrivateSize>}),
    Row<7>("pfnCreateBlendState", Entry<Report, CreateFixedState<BlendState>>,
        Until{Interface2, OwnEntry<Report, CreateFixedState<BlendState, ddi::OldestBlendBytes>>}),
    Row<8>("pfnDestroyBlendState", Entry<Report, Destroy<BlendState>>),
    Row<9>("pfnCalcPrivateDepthStencilStateSize", Entry<Report, PrivateSize>,
        Until{Interface10, OwnEntry<Report, OwnPrivateSize>}),
    Row<10>("pfnCreateDepthStencilState", Entry<Report, CreateFixedState<DepthStencilState>>,
        Until{Interface2, OwnEntry<Report, CreateFixedState<DepthStencilState, ddi::OldestDepthStencilBytes>>},
        Until{Interface10, OwnEntry<Report, CreateFixedState<DepthStencilState, ddi::OlderDepthStencilBytes>>}),
    Row<11>("pfnDestroyDepthStencilState", Entry<Report, Destroy<DepthStencilState>>),
    Row<12>("pfnCalcPrivateRasterizerStateSize", Entry<Report, PrivateSize>,
        Until{Interface2, OwnEntry<Report, OwnPrivateSize>}),
    Row<13>("pfnCreateRasterizerState", Entry<Report, CreateFixedState<RasterizerState>>,
        Until{Interface2, OwnEntry<Report, CreateFixedState<RasterizerState, ddi::OldestRasterizerBytes>>}),
    Row<14>("pfnDestroyRasterizerState", Entry<Report, Destroy<RasterizerState>>),

    // Shaders
    Row<15>("pfnCalcPrivateShaderSize", Entry<Report, PrivateShaderSize>,
        Until{Interface2, OwnEntry<Report, CalcPrivateShaderSize_v3>},
        Until{Interface10, OwnEntry<Report, OwnPrivateShaderSize>}),
    ShaderRow<16, Vertex>("pfnCreateVertexShader"),
    ShaderRow<17, Pixel>("pfnCreatePixelShader"),
    ShaderRow<18, Geometry>("pfnCreateGeometryShader"),
    Row<19>("pfnCreateComputeShader", Entry<Report, CreateShader<Compute>>,
        Until{Interface2, OwnEntry<Report, CreateComputeShader_v3>},
        Until{Interface10, OwnEntry<Report, CreateShader_v2<Compute>>}),
    Row<20>("pfnCalcPrivateGeometryShaderWithStreamOutputSize", Entry<Report, PrivateStreamOutputShaderSize>,
        Until{Interface10, OwnEntry<Report, OwnStreamOutputShaderSize>}),
    Row<21>("pfnCreateGeometryShaderWithStreamOutput", Entry<Report, CreateGeometryShaderWithStreamOutput>,
        Until{Interface2, OwnEntry<Report, CreateGeometryShaderWithStreamOutput_v3>},
        Until{Interface10, OwnEntry<Report, CreateGeometryShaderWithStreamOutput_v2>}),
    Row<22>("pfnCalcPrivateTessellationShaderSize", Entry<Report, PrivateShaderSize>,
        Until{Interface2, OwnEntry<Report, CalcPrivateShaderSize_v3>},
        Until{Interface10, OwnEntry<Report, OwnPrivateShaderSize>}),
    ShaderRow<23, Hull>("pfnCreateHullShader"),
    ShaderRow<24, Domain>("pfnCreateDomainShader"),
    Row<25>("pfnDestroyShader", Entry<Report, DestroyShader>),

    // Queues and allocators
    Row<26>("pfnCalcPrivateCommandQueueSize", Entry<Report, PrivateSize>,
        Until{Interface10, OwnEntry<Report, OwnPrivateSize>}),
    Row<27>("pfnCreateCommandQueue", Entry<Return, CreateCommandQueue>,
        Until{Interface10, OwnEntry<Return, CreateCommandQueue_v2>}),
    Row<28>("pfnDestroyCommandQueue", Entry<Report, Destroy<CommandQueue>>),
    Row<29>("pfnCalcPrivateCommandAllocatorSize", Entry<Report, PrivateSize>,
        Until{Interface30, Entry<Report, PrivateSizeByArguments>}),
    Row<30>("pfnCreateCommandAllocator", Entry<Return, CreateCommandAllocator>,
        Until{Interface30, Entry<Return, CreateCommandAllocator_v2>}),
    Row<31>("pfnDestroyCommandAllocator", Entry<Report, Destroy<CommandAllocator>>),
    Row<32>("pfnResetCommandAllocator", Entry<Report, ResetCommandAllocator>,
        Until{Interface30, ResetCommandAllocator_v2}),

    // Pipeline states
    Row<33>("pfnCalcPrivatePipelineStateSize", Entry<Report, PrivateSize>,
        Until{Interface20, OwnEntry<Report, OwnPrivateSize>}),
    Row<34>("pfnCreatePipelineState", Entry<Return, CreatePipelineState>,
        Until{Interface2, OwnEntry<Return, CreatePipelineState_v5>},
        Until{Interface10, OwnEntry<Return, CreatePipelineState_v4>},
        Until{Interface20, OwnEntry<Return, CreatePipelineState_v3>},
        Until{Interface60, Entry<Return, CreatePipelineState_v2>}),
    Row<35>("pfnDestroyPipelineState", Entry<Report, Destroy<PipelineState>>),

    // Command lists
    Row<36>("pfnCalcPrivateCommandListSize", Entry<Report, PrivateSizeByArguments>),
    Row<37>("pfnCreateCommandList", Entry<Return, CreateCommandList>,
        Until{Interface30, Entry<Return, CreateCommandList_v2>}),
    Row<38>("pfnDestroyCommandList", Entry<Report, DestroyCommandList>),

    // Fences
    Row<39>("pfnCalcPrivateFenceSize", Entry<Report, PrivateSize>),
    Row<40>("pfnCreateFence", Entry<Return, CreateFence>),
    Row<41>("pfnDestroyFence", Entry<Report, Destroy<Fence>>),

    // Descriptors
    Row<42>("pfnCalcPrivateDescriptorHeapSize", Entry<Report, PrivateSizeByArguments>),
    Row<43>("pfnCreateDescriptorHeap", Entry<Return, CreateDescriptorHeap>),
    Row<44>("pfnDestroyDescriptorHeap", Entry<Report, Destroy<DescriptorHeap>>),
    Row<45>("pfnGetDescriptorSizeInBytes", Entry<Report, GetDescriptorSizeInBytes>),
    Row<46>("pfnGetCpuDescriptorHandleForHeapStart", Entry<Report, GetCpuDescriptorHandleForHeapStart>),
    Row<47>("pfnGetGpuDescriptorHandleForHeapStart", Entry<Report, GetGpuDescriptorHandleForHeapStart>),
    Row<48>("pfnCreateShaderResourceView", Entry<Report, CreateShaderResourceView>),
    Row<49>("pfnCreateConstantBufferView", Entry<Report, CreateConstantBufferView>),
    Row<50>("pfnCreateSampler", Entry<Report, CreateSampler>),
    Row<51>("pfnCreateUnorderedAccessView", Entry<Report, CreateUnorderedAccessView>),
    Row<52>("pfnCreateRenderTargetView", Entry<Report, CreateRenderTargetView>),
    Row<53>("pfnCreateDepthStencilView", Entry<Report, CreateDepthStencilView>),

    // Root signatures
    Row<54>("pfnCalcPrivateRootSignatureSize", Entry<Report, PrivateSize>,
        Until{Interface2, OwnEntry<Report, OwnPrivateSize>}),
    Row<55>("pfnCreateRootSignature", Entry<Return, CreateRootSignature<ddi::CreateRootSignatureArguments>>,
        Until{Interface2, OwnEntry<Return, CreateRootSignature<ddi::OlderCreateRootSignatureArguments>>}),
    Row<56>("pfnDestroyRootSignature", Entry<Report, Destroy<RootSignature>>),

    // Heaps and resources
    Row<57>("pfnMapHeap", Entry<Return, MapHeap>),
    Row<58>("pfnUnmapHeap", Entry<Report, UnmapHeap>),
    Row<59>("pfnCalcPrivateHeapAndResourceSizes", Entry<Report, CalcPrivateHeapAndResourceSizes>,
        Until{Interface20, OwnEntry<Report, CalcPrivateHeapAndResourceSizes_v3>}),
    Row<60>("pfnCreateHeapAndResource", Entry<Return, CreateHeapAndResource>,
        Until{Interface20, OwnEntry<Return, CreateHeapAndResource_v4>},
        Until{LastWithoutCasts, Entry<Return, CreateHeapAndResource_v3>}),
    Row<61>("pfnDestroyHeapAndResource", Entry<Report, DestroyHeapAndResource>),
    Row<62>("pfnMakeResident", Entry<Return, MakeResident>),
    Row<63>("pfnEvict", Entry<Return, Evict>),
    Row<64>("pfnCalcPrivateOpenedHeapAndResourceSizes", Entry<Report, CalcPrivateOpenedHeapAndResourceSizes>,
        Until{Interface30, Entry<Report, CalcPrivateOpenedHeapAndResourceSizes_v2>}),
    Row<65>("pfnOpenHeapAndResource", Entry<Return, OpenHeapAndResource>,
        Until{Interface30, Entry<Return, OpenHeapAndResource_v2>}),
    Row<66>("pfnCopyDescriptors", Entry<Report, CopyDescriptors>),
    Row<67>("pfnCopyDescriptorsSimple", Entry<Report, CopyDescriptorsSimple>),

    // Query heaps and command signatures
    Row<68>("pfnCalcPrivateQueryHeapSize", Entry<Report, PrivateSize>),
    Row<69>("pfnCreateQueryHeap", Entry<ReturnAndReport, CreateQueryHeap>),
    Row<70>("pfnDestroyQueryHeap", Entry<Report, Destroy<QueryHeap>>),
    Row<71>("pfnCalcPrivateCommandSignatureSize", Entry<Report, PrivateSize>),
    Row<72>("pfnCreateCommandSignature", Entry<Return, CreateCommandSignature>),
    Row<73>("pfnDestroyCommandSignature", Entry<Report, Destroy<CommandSignature>>),

    // Queries about resources
    Row<74>("pfnCheckResourceVirtualAddress", Entry<Report, CheckResourceVirtualAddress>),
    Row<75>("pfnCheckResourceAllocationInfo", Entry<Report, CheckResourceAllocationInfo>,
        Until{Interface10, OwnEntry<Report, CheckResourceAllocationInfo_v4>}),
    Row<76>("pfnCheckSubresourceInfo", Entry<Report, CheckSubresourceInfo>),
    Row<77>("pfnCheckExistingResourceAllocationInfo", Entry<Report, CheckExistingResourceAllocationInfo>,
        Until{Interface10, OwnEntry<Report, CheckExistingResourceAllocationInfo_v2>}),
    Row<78>("pfnOfferResources", Entry<Return, OfferResources>),
    Row<79>("pfnReclaimResources", Entry<Return, ReclaimResources>),

    // The rest of the oldest interface
    Row<80>("pfnGetImplicitPhysicalAdapterMask", Entry<Report, OnlyForVideo<u32>>),
    Row<81>("pfnGetPresentPrivateDriverDataSize", Entry<Report, OnlyForVideo<u32, const void*>>),
    Row<82>("pfnQueryNodeMap", Entry<Report, QueryNodeMap>),
    Row<83>("pfnRetrieveShaderComment", Entry<Return, RetrieveShaderComment>),
    Row<84>("pfnCheckResourceAllocationHandle", Entry<Report, CheckResourceAllocationHandle>),

    // Pipeline libraries
    Row<85>("pfnCalcPrivatePipelineLibrarySize", Entry<Report, PrivateSize>),
    Row<86>("pfnCreatePipelineLibrary", Entry<Return, CreatePipelineLibrary>),
    Row<87>("pfnDestroyPipelineLibrary", Entry<Report, Destroy<PipelineLibrary>>),
    Row<88>("pfnAddPipelineStateToLibrary", Entry<Return, AddPipelineStateToLibrary>),
    Row<89>("pfnCalcSerializedLibrarySize", Entry<Report, CalcSerializedLibrarySize>),
    Row<90>("pfnSerializeLibrary", Entry<Return, SerializeLibrary>),

    // Tools
    Row<91>("pfnGetDebugAllocationInfo", Entry<Report, GetDebugAllocationInfo>),

    // Command recorders. These entries have their old name, command pools. The runtime now uses that name for
    // the allocators of slots 29 to 32.
    Row<92>("pfnCalcPrivateCommandPoolSize", Entry<Report, PrivateSize>),
    Row<93>("pfnCreateCommandPool", Entry<Return, CreateCommandPool>),
    Row<94>("pfnDestroyCommandPool", Entry<Report, Destroy<CommandPool>>),
    Row<95>("SetObjectTargetPool", Entry<Report, SetObjectTargetPool>),

    // Scheduling groups, once called protected sessions
    Row<96>("pfnCalcPrivateProtectedResourceSessionSize", Entry<Report, PrivateSizeWith<0>>),
    Row<97>("pfnCreateProtectedResourceSession", Entry<Return, OnlyForVideo<void, const void*, HandleRecord*, u64>>),
    Row<98>("pfnDestroyProtectedResourceSession", Entry<Report, OnlyForVideo<void, HandleRecord*>>),

    // Meta-commands
    Row<99>("pfnEnumerateMetaCommands", Entry<Return, EnumerateMetaCommands>),
    Row<100>("pfnEnumerateMetaCommandParameters", Entry<Return, EnumerateMetaCommandParameters>),
    Row<101>("pfnCalcPrivateMetaCommandSize", Entry<Report, CalcPrivateMetaCommandSize>),
    Row<102>("pfnCreateMetaCommand", Entry<Return, CreateMetaCommand>),
    Row<103>("pfnDestroyMetaCommand", Entry<Report, DestroyMetaCommand>),
    Row<104>("pfnGetMetaCommandRequiredParameterInfo", GetMetaCommandRequiredParameterInfo),

    // State objects
    Row<105>("pfnCalcPrivateStateObjectSize", Entry<Report, PrivateSize>),
    Row<106>("pfnCreateStateObject", Entry<Return, CreateStateObject>),
    Row<107>("pfnDestroyStateObject", Entry<Report, Destroy<StateObjectRecord>>),
    Row<108>("pfnGetRaytracingAccelerationStructurePrebuildInfo", Entry<Report, OnlyForVideo<void, const void*, void*>>),
    Row<109>("pfnCheckDriverMatchingIdentifier", Entry<Report, OnlyForVideo<u32, u32, const void*>>),
    Row<110>("pfnGetShaderIdentifier", ReturnZeroForStateObject),
    Row<111>("pfnGetShaderStackSize", ReturnZeroForStateObject),
    Row<112>("pfnGetPipelineStackSize", ReturnZeroForStateObject),
    Row<113>("pfnSetPipelineStackSize", NoOpHandleCall),

    // Modes
    Row<114>("pfnSetBackgroundProcessingMode", Entry<Report, SetBackgroundProcessingMode>),

    // Additions to state objects
    Row<115>("pfnCalcPrivateAddToStateObjectSize", Entry<Report, PrivateSizeWith<GrownStateObjectBytes>>),
    Row<116>("pfnAddToStateObject", Entry<Return, AddToStateObject>),
    Row<117>("pfnCreateSamplerFeedbackUnorderedAccessView", Entry<Report, CreateSamplerFeedbackUnorderedAccessView>),

    // Mesh shaders
    Row<118>("pfnCreateAmplificationShader", Entry<Report, CreateShader<Amplification>>),
    Row<119>("pfnCreateMeshShader", Entry<Report, CreateShader<Mesh>>),
    Row<120>("pfnCalcPrivateMeshShaderSize", Entry<Report, PrivateShaderSize>),

    // Video
    Row<121>("ForwardDeviceUintToVideoModule", Entry<Report, OnlyForVideo<void, u32>>),
};

const Slot SlotsOfOldestInterface[] = {
    {57, "GetPipelineStateCachedBlob", OwnEntry<Return, GetPipelineStateCachedBlob>},
    {58, "FreePipelineStateCachedBlob", OwnEntry<Report, FreePipelineStateCachedBlob>},
    {59, "CalcPrivateCachedPipelineStateSize", OwnEntry<Report, CalcPrivateCachedPipelineStateSize>},
    {60, "CreatePipelineStateFromCachedBlob", OwnEntry<Return, CreatePipelineStateFromCachedBlob>},
};
// clang-format on

}  // namespace

const std::span<const Slot> DeviceCoreSlots = DeviceCoreRows;
const std::span<const Slot> CachedBlobSlots = SlotsOfOldestInterface;

}  // namespace BRIVO
