#include "descriptors/descriptor_copy.h"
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

namespace BRIVO {

namespace {

using enum OnFailure;
using enum ddi::ShaderKind;
using enum ddi::InterfaceVersion;

void NoOpHandleCall(HandleRecord*) {}

// Shaders were created in the same way, whatever their stage.
template <ddi::ShaderKind Kind>
OlderForms OlderShaderCreation() {
    return {{Interface2, Entry<NotForVideo, Report, CreateShader_v3<Kind>>},
            {Interface10, Entry<NotForVideo, Report, CreateShader_v2<Kind>>}};
}

// clang-format off
const Slot DeviceCoreRows[] = {
    // Formats
    {0, "pfnCheckFormatSupport", Entry<0, Report, CheckFormatSupport>},
    {1, "pfnCheckMultisampleQualityLevels", Entry<1, Report, CheckMultisampleQualityLevels>},
    {2, "pfnGetMipPacking", Entry<2, Report, GetMipPacking>},

    // Fixed-function states
    {3, "pfnCalcPrivateElementLayoutSize", PrivateSize<3>, {{Interface2, CalcPrivateSize24}}},
    {4, "pfnCreateElementLayout", Entry<4, Report, CreateElementLayout>,
     {{Interface2, Entry<NotForVideo, Report, CreateElementLayout>}}},
    {5, "pfnDestroyElementLayout", Entry<5, Report, DestroyFixedState<ElementLayout>>},
    {6, "pfnCalcPrivateBlendStateSize", PrivateSize<6>, {{Interface2, CalcPrivateSize24}}},
    {7, "pfnCreateBlendState", Entry<7, Report, CreateFixedState<BlendState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<BlendState, ddi::OldestBlendBytes>>}}},
    {8, "pfnDestroyBlendState", Entry<8, Report, DestroyFixedState<BlendState>>},
    {9, "pfnCalcPrivateDepthStencilStateSize", PrivateSize<9>, {{Interface10, CalcPrivateSize24}}},
    {10, "pfnCreateDepthStencilState", Entry<10, Report, CreateFixedState<DepthStencilState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<DepthStencilState, ddi::OldestDepthStencilBytes>>},
      {Interface10, Entry<NotForVideo, Report, CreateFixedState<DepthStencilState, ddi::OlderDepthStencilBytes>>}}},
    {11, "pfnDestroyDepthStencilState", Entry<11, Report, DestroyFixedState<DepthStencilState>>},
    {12, "pfnCalcPrivateRasterizerStateSize", PrivateSize<12>, {{Interface2, CalcPrivateSize24}}},
    {13, "pfnCreateRasterizerState", Entry<13, Report, CreateFixedState<RasterizerState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<RasterizerState, ddi::OldestRasterizerBytes>>}}},
    {14, "pfnDestroyRasterizerState", Entry<14, Report, DestroyFixedState<RasterizerState>>},

    // Shaders
    {15, "pfnCalcPrivateShaderSize", PrivateShaderSize<15>,
     {{Interface2, CalcPrivateShaderSize_v3},
      {Interface10, PrivateShaderSize<NotForVideo>}}},
    {16, "pfnCreateVertexShader", Entry<16, Report, CreateShader<Vertex>>, OlderShaderCreation<Vertex>()},
    {17, "pfnCreatePixelShader", Entry<17, Report, CreateShader<Pixel>>, OlderShaderCreation<Pixel>()},
    {18, "pfnCreateGeometryShader", Entry<18, Report, CreateShader<Geometry>>, OlderShaderCreation<Geometry>()},
    {19, "pfnCreateComputeShader", Entry<19, Report, CreateShader<Compute>>, 
     {{Interface2, Entry<NotForVideo, Report, CreateComputeShader_v3>},
      {Interface10, Entry<NotForVideo, Report, CreateShader_v2<Compute>>}}},
    {20, "pfnCalcPrivateGeometryShaderWithStreamOutputSize", PrivateStreamOutputShaderSize<20>,
     {{Interface10, PrivateStreamOutputShaderSize<NotForVideo>}}},
    {21, "pfnCreateGeometryShaderWithStreamOutput", Entry<21, Report, CreateGeometryShaderWithStreamOutput>,
     {{Interface2, Entry<NotForVideo, Report, CreateGeometryShaderWithStreamOutput_v3>},
      {Interface10, Entry<NotForVideo, Report, CreateGeometryShaderWithStreamOutput_v2>}}},
    {22, "pfnCalcPrivateTessellationShaderSize", PrivateShaderSize<22>,
     {{Interface2, CalcPrivateShaderSize_v3},
      {Interface10, PrivateShaderSize<NotForVideo>}}},
    {23, "pfnCreateHullShader", Entry<23, Report, CreateShader<Hull>>, OlderShaderCreation<Hull>()},
    {24, "pfnCreateDomainShader", Entry<24, Report, CreateShader<Domain>>, OlderShaderCreation<Domain>()},
    {25, "pfnDestroyShader", Entry<25, Report, DestroyShader>},

    // Queues and allocators
    {26, "pfnCalcPrivateCommandQueueSize", PrivateSize<26>, {{Interface10, CalcPrivateSize24}}},
    {27, "pfnCreateCommandQueue", Entry<27, Return, CreateCommandQueue>,
     {{Interface10, Entry<NotForVideo, Return, CreateCommandQueue_v2>}}},
    {28, "pfnDestroyCommandQueue", Entry<28, Report, DestroyCommandQueue>},
    {29, "pfnCalcPrivateCommandAllocatorSize", PrivateSize<29>, {{Interface30, PrivateSizeByArguments<29>}}},
    {30, "pfnCreateCommandAllocator", Entry<30, Return, CreateCommandAllocator>,
     {{Interface30, Entry<30, Return, CreateCommandAllocator_v2>}}},
    {31, "pfnDestroyCommandAllocator", Entry<31, Report, DestroyCommandAllocator>},
    {32, "pfnResetCommandAllocator", Entry<32, Report, ResetCommandAllocator>,
     {{Interface30, ResetCommandAllocator_v2}}},

    // Pipeline states
    {33, "pfnCalcPrivatePipelineStateSize", PrivateSize<33>, {{Interface20, CalcPrivateSize24}}},
    {34, "pfnCreatePipelineState", Entry<34, Return, CreatePipelineState>,
     {{Interface2, Entry<NotForVideo, Return, CreatePipelineState_v5>},
      {Interface10, Entry<NotForVideo, Return, CreatePipelineState_v4>},
      {Interface20, Entry<NotForVideo, Return, CreatePipelineState_v3>},
      {Interface60, Entry<34, Return, CreatePipelineState_v2>}}},
    {35, "pfnDestroyPipelineState", Entry<35, Report, DestroyPipelineState>},

    // Command lists
    {36, "pfnCalcPrivateCommandListSize", PrivateSizeByArguments<36>},
    {37, "pfnCreateCommandList", Entry<NotForVideo, Return, CreateCommandList>,
     {{Interface30, Entry<NotForVideo, Return, CreateCommandList_v2>}}},
    {38, "pfnDestroyCommandList", Entry<NotForVideo, Report, DestroyCommandList>},

    // Fences
    {39, "pfnCalcPrivateFenceSize", PrivateSize<39>},
    {40, "pfnCreateFence", Entry<40, Return, CreateFence>},
    {41, "pfnDestroyFence", Entry<41, Report, DestroyFence>},

    // Descriptors
    {42, "pfnCalcPrivateDescriptorHeapSize", PrivateSizeByArguments<42>},
    {43, "pfnCreateDescriptorHeap", Entry<43, Return, CreateDescriptorHeap>},
    {44, "pfnDestroyDescriptorHeap", Entry<44, Report, DestroyDescriptorHeap>},
    {45, "pfnGetDescriptorSizeInBytes", Entry<45, Report, GetDescriptorSizeInBytes>},
    {46, "pfnGetCpuDescriptorHandleForHeapStart", Entry<46, Report, GetCpuDescriptorHandleForHeapStart>},
    {47, "pfnGetGpuDescriptorHandleForHeapStart", Entry<47, Report, GetGpuDescriptorHandleForHeapStart>},
    {48, "pfnCreateShaderResourceView", Entry<48, Report, CreateShaderResourceView>},
    {49, "pfnCreateConstantBufferView", Entry<49, Report, CreateConstantBufferView>},
    {50, "pfnCreateSampler", Entry<50, Report, CreateSampler>},
    {51, "pfnCreateUnorderedAccessView", Entry<51, Report, CreateUnorderedAccessView>},
    {52, "pfnCreateRenderTargetView", Entry<52, Report, CreateRenderTargetView>},
    {53, "pfnCreateDepthStencilView", Entry<53, Report, CreateDepthStencilView>},

    // Root signatures
    {54, "pfnCalcPrivateRootSignatureSize", PrivateSize<54>, {{Interface2, CalcPrivateSize24}}},
    {55, "pfnCreateRootSignature", Entry<55, Return, CreateRootSignature<ddi::CreateRootSignatureArguments>>,
     {{Interface2, Entry<NotForVideo, Return, CreateRootSignature<ddi::OlderCreateRootSignatureArguments>>}}},
    {56, "pfnDestroyRootSignature", Entry<56, Report, DestroyRootSignature>},

    // Heaps and resources
    {57, "pfnMapHeap", Entry<NotForVideo, Return, MapHeap>},
    {58, "pfnUnmapHeap", Entry<NotForVideo, Report, UnmapHeap>},
    {59, "pfnCalcPrivateHeapAndResourceSizes", Entry<NotForVideo, Report, CalcPrivateHeapAndResourceSizes>,
     {{Interface20, Entry<NotForVideo, Report, CalcPrivateHeapAndResourceSizes_v3>}}},
    {60, "pfnCreateHeapAndResource", Entry<NotForVideo, Return, CreateHeapAndResource>,
     {{Interface20, Entry<NotForVideo, Return, CreateHeapAndResource_v4>}}},
    {61, "pfnDestroyHeapAndResource", Entry<61, Report, DestroyHeapAndResource>},
    {62, "pfnMakeResident", Entry<NotForVideo, Return, MakeResident>},
    {63, "pfnEvict", Entry<63, Return, Evict>},
    {64, "pfnCalcPrivateOpenedHeapAndResourceSizes", Entry<NotForVideo, Report, CalcPrivateOpenedHeapAndResourceSizes>,
     {{Interface30, Entry<NotForVideo, Report, CalcPrivateOpenedHeapAndResourceSizes_v2>}}},
    {65, "pfnOpenHeapAndResource", Entry<65, Return, OpenHeapAndResource>,
     {{Interface30, Entry<65, Return, OpenHeapAndResource_v2>}}},
    {66, "pfnCopyDescriptors", Entry<NotForVideo, Report, CopyDescriptors>},
    {67, "pfnCopyDescriptorsSimple", Entry<67, Report, CopyDescriptorsSimple>},

    // Query heaps and command signatures
    {68, "pfnCalcPrivateQueryHeapSize", PrivateSize<68>},
    {69, "pfnCreateQueryHeap", Entry<69, ReturnAndReport, CreateQueryHeap>},
    {70, "pfnDestroyQueryHeap", Entry<70, Report, DestroyQueryHeap>},
    {71, "pfnCalcPrivateCommandSignatureSize", PrivateSize<71>},
    {72, "pfnCreateCommandSignature", Entry<72, Return, CreateCommandSignature>},
    {73, "pfnDestroyCommandSignature", Entry<73, Report, DestroyCommandSignature>},

    // Queries about resources
    {74, "pfnCheckResourceVirtualAddress", Entry<74, Report, CheckResourceVirtualAddress>},
    {75, "pfnCheckResourceAllocationInfo", Entry<75, Report, CheckResourceAllocationInfo>,
     {{Interface10, Entry<NotForVideo, Report, CheckResourceAllocationInfo_v4>}}},
    {76, "pfnCheckSubresourceInfo", Entry<76, Report, CheckSubresourceInfo>},
    {77, "pfnCheckExistingResourceAllocationInfo", Entry<77, Report, CheckExistingResourceAllocationInfo>,
     {{Interface10, Entry<NotForVideo, Report, CheckExistingResourceAllocationInfo_v2>}}},
    {78, "pfnOfferResources", Entry<78, Return, OfferResources>},
    {79, "pfnReclaimResources", Entry<79, Return, ReclaimResources>},

    // The rest of the oldest interface
    {80, "pfnGetImplicitPhysicalAdapterMask", Entry<80, Report, OnlyForVideo<u32>>},
    {81, "pfnGetPresentPrivateDriverDataSize", Entry<81, Report, OnlyForVideo<u32, const void*>>},
    {82, "pfnQueryNodeMap", Entry<82, Report, QueryNodeMap>},
    {83, "pfnRetrieveShaderComment", Entry<83, Return, RetrieveShaderComment>},
    {84, "pfnCheckResourceAllocationHandle", Entry<84, Report, CheckResourceAllocationHandle>},

    // Pipeline libraries
    {85, "pfnCalcPrivatePipelineLibrarySize", PrivateSize<85>},
    {86, "pfnCreatePipelineLibrary", Entry<86, Return, CreatePipelineLibrary>},
    {87, "pfnDestroyPipelineLibrary", Entry<87, Report, DestroyPipelineLibrary>},
    {88, "pfnAddPipelineStateToLibrary", Entry<88, Return, AddPipelineStateToLibrary>},
    {89, "pfnCalcSerializedLibrarySize", Entry<NotForVideo, Report, CalcSerializedLibrarySize>},
    {90, "pfnSerializeLibrary", Entry<NotForVideo, Return, SerializeLibrary>},

    // Tools
    {91, "pfnGetDebugAllocationInfo", Entry<91, Report, GetDebugAllocationInfo>},

    // Command recorders, once called command pools: what is called so now are the allocators of slots 29 to 32
    {92, "pfnCalcPrivateCommandPoolSize", PrivateSize<92>},
    {93, "pfnCreateCommandPool", Entry<93, Return, CreateCommandPool>},
    {94, "pfnDestroyCommandPool", Entry<94, Report, DestroyCommandPool>},
    {95, "SetObjectTargetPool", Entry<95, Report, SetObjectTargetPool>},

    // Scheduling groups, once called protected sessions
    {96, "pfnCalcPrivateProtectedResourceSessionSize", PrivateSize<96, 0>},
    {97, "pfnCreateProtectedResourceSession", Entry<97, Return, OnlyForVideo<void, const void*, HandleRecord*, u64>>},
    {98, "pfnDestroyProtectedResourceSession", Entry<98, Report, OnlyForVideo<void, HandleRecord*>>},

    // Meta-commands
    {99, "pfnEnumerateMetaCommands", Entry<NotForVideo, Return, EnumerateMetaCommands>},
    {100, "pfnEnumerateMetaCommandParameters", Entry<NotForVideo, Return, EnumerateMetaCommandParameters>},
    {101, "pfnCalcPrivateMetaCommandSize", Entry<NotForVideo, Report, CalcPrivateMetaCommandSize>},
    {102, "pfnCreateMetaCommand", Entry<NotForVideo, Return, CreateMetaCommand>},
    {103, "pfnDestroyMetaCommand", Entry<103, Report, DestroyMetaCommand>},
    {104, "pfnGetMetaCommandRequiredParameterInfo", GetMetaCommandRequiredParameterInfo},

    // State objects
    {105, "pfnCalcPrivateStateObjectSize", PrivateSize<105>},
    {106, "pfnCreateStateObject", Entry<106, Return, CreateStateObject>},
    {107, "pfnDestroyStateObject", Entry<107, Report, DestroyStateObject>},
    {108, "pfnGetRaytracingAccelerationStructurePrebuildInfo", Entry<108, Report, OnlyForVideo<void, const void*, void*>>},
    {109, "pfnCheckDriverMatchingIdentifier", Entry<109, Report, OnlyForVideo<u32, u32, const void*>>},
    {110, "pfnGetShaderIdentifier", AnswerNothingOfStateObject},
    {111, "pfnGetShaderStackSize", AnswerNothingOfStateObject},
    {112, "pfnGetPipelineStackSize", AnswerNothingOfStateObject},
    {113, "pfnSetPipelineStackSize", NoOpHandleCall},

    // Modes
    {114, "pfnSetBackgroundProcessingMode", Entry<114, Report, SetBackgroundProcessingMode>},

    // Additions to state objects
    {115, "pfnCalcPrivateAddToStateObjectSize", PrivateSize<115, GrownStateObjectBytes>},
    {116, "pfnAddToStateObject", Entry<116, Return, AddToStateObject>},
    {117, "pfnCreateSamplerFeedbackUnorderedAccessView", Entry<117, Report, CreateSamplerFeedbackUnorderedAccessView>},

    // Mesh shaders
    {118, "pfnCreateAmplificationShader", Entry<118, Report, CreateShader<Amplification>>},
    {119, "pfnCreateMeshShader", Entry<119, Report, CreateShader<Mesh>>},
    {120, "pfnCalcPrivateMeshShaderSize", PrivateShaderSize<120>},

    // Video
    {121, "ForwardDeviceUintToVideoModule", Entry<121, Report, OnlyForVideo<void, u32>>},
};

const Slot SlotsOfOldestInterface[] = {
    {57, "GetPipelineStateCachedBlob", Entry<NotForVideo, Return, GetPipelineStateCachedBlob>},
    {58, "FreePipelineStateCachedBlob", Entry<NotForVideo, Report, FreePipelineStateCachedBlob>},
    {59, "CalcPrivateCachedPipelineStateSize", Entry<NotForVideo, Report, CalcPrivateCachedPipelineStateSize>},
    {60, "CreatePipelineStateFromCachedBlob", Entry<NotForVideo, Return, CreatePipelineStateFromCachedBlob>},
};
// clang-format on

}  // namespace

const std::span<const Slot> DeviceCoreSlots = DeviceCoreRows;
const std::span<const Slot> CachedBlobSlots = SlotsOfOldestInterface;

}  // namespace BRIVO
