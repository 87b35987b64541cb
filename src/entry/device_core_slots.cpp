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
    return {{Interface2, Entry<NotForVideo, Report, CreateOldestShader<Kind>>},
            {Interface10, Entry<NotForVideo, Report, CreateOlderShader<Kind>>}};
}

// clang-format off
const Slot DeviceCoreRows[] = {
    // Formats
    {0, "CheckFormatSupport", Entry<0, Report, CheckFormatSupport>},
    {1, "CheckMultisampleQualityLevels", Entry<1, Report, CheckMultisampleQualityLevels>},
    {2, "GetMipPacking", Entry<2, Report, GetMipPacking>},

    // Fixed-function states
    {3, "CalcPrivateElementLayoutSize", PrivateSize<3>, {{Interface2, CalcPrivateSize24}}},
    {4, "CreateElementLayout", Entry<4, Report, CreateElementLayout>,
     {{Interface2, Entry<NotForVideo, Report, CreateElementLayout>}}},
    {5, "DestroyElementLayout", Entry<5, Report, DestroyFixedState<ElementLayout>>},
    {6, "CalcPrivateBlendStateSize", PrivateSize<6>, {{Interface2, CalcPrivateSize24}}},
    {7, "CreateBlendState", Entry<7, Report, CreateFixedState<BlendState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<BlendState, ddi::OldestBlendBytes>>}}},
    {8, "DestroyBlendState", Entry<8, Report, DestroyFixedState<BlendState>>},
    {9, "CalcPrivateDepthStencilStateSize", PrivateSize<9>, {{Interface10, CalcPrivateSize24}}},
    {10, "CreateDepthStencilState", Entry<10, Report, CreateFixedState<DepthStencilState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<DepthStencilState, ddi::OldestDepthStencilBytes>>},
      {Interface10, Entry<NotForVideo, Report, CreateFixedState<DepthStencilState, ddi::OlderDepthStencilBytes>>}}},
    {11, "DestroyDepthStencilState", Entry<11, Report, DestroyFixedState<DepthStencilState>>},
    {12, "CalcPrivateRasterizerStateSize", PrivateSize<12>, {{Interface2, CalcPrivateSize24}}},
    {13, "CreateRasterizerState", Entry<13, Report, CreateFixedState<RasterizerState>>,
     {{Interface2, Entry<NotForVideo, Report, CreateFixedState<RasterizerState, ddi::OldestRasterizerBytes>>}}},
    {14, "DestroyRasterizerState", Entry<14, Report, DestroyFixedState<RasterizerState>>},

    // Shaders
    {15, "CalcPrivateShaderSize", PrivateShaderSize<15>,
     {{Interface2, PrivateOldestShaderSize},
      {Interface10, PrivateShaderSize<NotForVideo>}}},
    {16, "CreateVertexShader", Entry<16, Report, CreateShader<Vertex>>, OlderShaderCreation<Vertex>()},
    {17, "CreatePixelShader", Entry<17, Report, CreateShader<Pixel>>, OlderShaderCreation<Pixel>()},
    {18, "CreateGeometryShader", Entry<18, Report, CreateShader<Geometry>>, OlderShaderCreation<Geometry>()},
    {19, "CreateComputeShader", Entry<19, Report, CreateShader<Compute>>, OlderShaderCreation<Compute>()},
    {20, "CalcPrivateGeometryShaderWithStreamOutputSize", PrivateStreamOutputShaderSize<20>,
     {{Interface10, PrivateStreamOutputShaderSize<NotForVideo>}}},
    {21, "CreateGeometryShaderWithStreamOutput", Entry<21, Report, CreateStreamOutputShader>,
     {{Interface2, Entry<NotForVideo, Report, CreateOldestStreamOutputShader>},
      {Interface10, Entry<NotForVideo, Report, CreateOlderStreamOutputShader>}}},
    {22, "CalcPrivateTessellationShaderSize", PrivateShaderSize<22>,
     {{Interface2, PrivateOldestShaderSize},
      {Interface10, PrivateShaderSize<NotForVideo>}}},
    {23, "CreateHullShader", Entry<23, Report, CreateShader<Hull>>, OlderShaderCreation<Hull>()},
    {24, "CreateDomainShader", Entry<24, Report, CreateShader<Domain>>, OlderShaderCreation<Domain>()},
    {25, "DestroyShader", Entry<25, Report, DestroyShader>},

    // Queues and allocators
    {26, "CalcPrivateCommandQueueSize", PrivateSize<26>, {{Interface10, CalcPrivateSize24}}},
    {27, "CreateCommandQueue", Entry<27, Return, CreateCommandQueue>,
     {{Interface10, Entry<NotForVideo, Return, CreateCommandQueue_v2>}}},
    {28, "DestroyCommandQueue", Entry<28, Report, DestroyCommandQueue>},
    {29, "CalcPrivateCommandAllocatorSize", PrivateSize<29>, {{Interface30, PrivateSizeByArguments<29>}}},
    {30, "CreateCommandAllocator", Entry<30, Return, CreateCommandAllocator>,
     {{Interface30, Entry<30, Return, CreateCommandAllocator_v2>}}},
    {31, "DestroyCommandAllocator", Entry<31, Report, DestroyCommandAllocator>},
    {32, "ResetCommandAllocator", Entry<32, Report, ResetCommandAllocator>,
     {{Interface30, ResetCommandAllocator_v2}}},

    // Pipeline states
    {33, "CalcPrivatePipelineStateSize", PrivateSize<33>, {{Interface20, CalcPrivateSize24}}},
    {34, "CreatePipelineState", Entry<34, Return, CreatePipelineState>,
     {{Interface2, Entry<NotForVideo, Return, CreateOldestPipelineState>},
      {Interface10, Entry<NotForVideo, Return, CreateUnnamedPipelineState>},
      {Interface20, Entry<NotForVideo, Return, CreateOlderPipelineState<ddi::PipelineStateBytesWithoutViews>>},
      {Interface60, Entry<34, Return, CreateOlderPipelineState<ddi::PipelineStateBytesWithoutMesh>>}}},
    {35, "DestroyPipelineState", Entry<35, Report, DestroyPipelineState>},

    // Command lists
    {36, "CalcPrivateCommandListSize", PrivateSizeByArguments<36>},
    {37, "CreateCommandList", Entry<NotForVideo, Return, CreateCommandList>,
     {{Interface30, Entry<NotForVideo, Return, CreateCommandList_v2>}}},
    {38, "DestroyCommandList", Entry<NotForVideo, Report, DestroyCommandList>},

    // Fences
    {39, "CalcPrivateFenceSize", PrivateSize<39>},
    {40, "CreateFence", Entry<40, Return, CreateFence>},
    {41, "DestroyFence", Entry<41, Report, DestroyFence>},

    // Descriptors
    {42, "CalcPrivateDescriptorHeapSize", PrivateSizeByArguments<42>},
    {43, "CreateDescriptorHeap", Entry<43, Return, CreateDescriptorHeap>},
    {44, "DestroyDescriptorHeap", Entry<44, Report, DestroyDescriptorHeap>},
    {45, "GetDescriptorSizeInBytes", Entry<45, Report, GetDescriptorSizeInBytes>},
    {46, "GetCpuDescriptorHandleForHeapStart", Entry<46, Report, GetCpuDescriptorHandleForHeapStart>},
    {47, "GetGpuDescriptorHandleForHeapStart", Entry<47, Report, GetGpuDescriptorHandleForHeapStart>},
    {48, "CreateShaderResourceView", Entry<48, Report, CreateShaderResourceView>},
    {49, "CreateConstantBufferView", Entry<49, Report, CreateConstantBufferView>},
    {50, "CreateSampler", Entry<50, Report, CreateSampler>},
    {51, "CreateUnorderedAccessView", Entry<51, Report, CreateUnorderedAccessView>},
    {52, "CreateRenderTargetView", Entry<52, Report, CreateRenderTargetView>},
    {53, "CreateDepthStencilView", Entry<53, Report, CreateDepthStencilView>},

    // Root signatures
    {54, "CalcPrivateRootSignatureSize", PrivateSize<54>, {{Interface2, CalcPrivateSize24}}},
    {55, "CreateRootSignature", Entry<55, Return, CreateRootSignature>,
     {{Interface2, Entry<NotForVideo, Return, CreateOlderRootSignature>}}},
    {56, "DestroyRootSignature", Entry<56, Report, DestroyRootSignature>},

    // Heaps and resources
    {57, "MapHeap", Entry<NotForVideo, Return, MapHeap>},
    {58, "UnmapHeap", Entry<NotForVideo, Report, UnmapHeap>},
    {59, "CalcPrivateHeapAndResourceSizes", Entry<NotForVideo, Report, CalcPrivateHeapAndResourceSizes>,
     {{Interface20, Entry<NotForVideo, Report, CalcOlderPrivateHeapAndResourceSizes>}}},
    {60, "CreateHeapAndResource", Entry<NotForVideo, Return, CreateHeapAndResource>,
     {{Interface20, Entry<NotForVideo, Return, CreateOlderHeapAndResource>}}},
    {61, "DestroyHeapAndResource", Entry<61, Report, DestroyHeapAndResource>},
    {62, "MakeResident", Entry<NotForVideo, Return, MakeResident>},
    {63, "Evict", Entry<63, Return, Evict>},
    {64, "CalcPrivateOpenedHeapAndResourceSizes", Entry<NotForVideo, Report, CalcPrivateOpenedHeapAndResourceSizes>},
    {65, "OpenHeapAndResource", Entry<65, Return, OpenHeapAndResource>,
     {{Interface30, Entry<65, Return, OpenOlderHeapAndResource>}}},
    {66, "CopyDescriptors", Entry<NotForVideo, Report, CopyDescriptors>},
    {67, "CopyDescriptorsSimple", Entry<67, Report, CopyDescriptorsSimple>},

    // Query heaps and command signatures
    {68, "CalcPrivateQueryHeapSize", PrivateSize<68>},
    {69, "CreateQueryHeap", Entry<69, Report, CreateQueryHeap>},
    {70, "DestroyQueryHeap", Entry<70, Report, DestroyQueryHeap>},
    {71, "CalcPrivateCommandSignatureSize", PrivateSize<71>},
    {72, "CreateCommandSignature", Entry<72, Return, CreateCommandSignature>},
    {73, "DestroyCommandSignature", Entry<73, Report, DestroyCommandSignature>},

    // Queries about resources
    {74, "CheckResourceVirtualAddress", Entry<74, Report, CheckResourceVirtualAddress>},
    {75, "CheckResourceAllocationInfo", Entry<75, Report, CheckResourceAllocationInfo>,
     {{Interface10, Entry<NotForVideo, Report, CheckResourceAllocationInfoV1>}}},
    {76, "CheckSubresourceInfo", Entry<76, Report, CheckSubresourceInfo>},
    {77, "CheckExistingResourceAllocationInfo", Entry<77, Report, CheckExistingResourceAllocationInfo>,
     {{Interface10, Entry<NotForVideo, Report, CheckExistingResourceAllocationInfoV1>}}},
    {78, "OfferResources", Entry<78, Return, OfferResources>},
    {79, "ReclaimResources", Entry<79, Return, ReclaimResources>},

    // The rest of the oldest interface
    {80, "GetImplicitPhysicalAdapterMask", Entry<80, Report, OnlyForVideo<u32>>},
    {81, "GetPresentPrivateDriverDataSize", Entry<81, Report, OnlyForVideo<u32, const void*>>},
    {82, "QueryNodeMap", Entry<82, Report, QueryNodeMap>},
    {83, "RetrieveShaderComment", Entry<83, Return, RetrieveShaderComment>},
    {84, "CheckResourceAllocationHandle", Entry<84, Report, CheckResourceAllocationHandle>},

    // Pipeline libraries
    {85, "CalcPrivatePipelineLibrarySize", PrivateSize<85>},
    {86, "CreatePipelineLibrary", Entry<86, Return, CreatePipelineLibrary>},
    {87, "DestroyPipelineLibrary", Entry<87, Report, DestroyPipelineLibrary>},
    {88, "AddPipelineStateToLibrary", Entry<88, Return, AddPipelineStateToLibrary>},
    {89, "CalcSerializedLibrarySize", Entry<NotForVideo, Report, CalcSerializedLibrarySize>},
    {90, "SerializeLibrary", Entry<NotForVideo, Return, SerializeLibrary>},

    // Tools
    {91, "GetDebugAllocationInfo", Entry<91, Report, GetDebugAllocationInfo>},

    // Command pools
    {92, "CalcPrivateCommandPoolSize", PrivateSize<92>},
    {93, "CreateCommandPool", Entry<93, Return, CreateCommandPool>},
    {94, "DestroyCommandPool", Entry<94, Report, DestroyCommandPool>},
    {95, "SetObjectTargetPool", Entry<95, Report, SetObjectTargetPool>},

    // Protected content
    {96, "CalcPrivateProtectedResourceSessionSize", PrivateSize<96, 0>},
    {97, "CreateProtectedResourceSession", Entry<97, Return, OnlyForVideo<void, const void*, HandleRecord*, u64>>},
    {98, "DestroyProtectedResourceSession", Entry<98, Report, OnlyForVideo<void, HandleRecord*>>},

    // Meta-commands
    {99, "EnumerateMetaCommands", Entry<NotForVideo, Return, EnumerateMetaCommands>},
    {100, "EnumerateMetaCommandParameters", Entry<NotForVideo, Return, EnumerateMetaCommandParameters>},
    {101, "CalcPrivateMetaCommandSize", Entry<NotForVideo, Report, CalcPrivateMetaCommandSize>},
    {102, "CreateMetaCommand", Entry<NotForVideo, Return, CreateMetaCommand>},
    {103, "DestroyMetaCommand", Entry<103, Report, DestroyMetaCommand>},
    {104, "GetMetaCommandRequiredParameterInfo", GetMetaCommandRequiredParameterInfo},

    // State objects
    {105, "CalcPrivateStateObjectSize", PrivateSize<105>},
    {106, "CreateStateObject", Entry<106, Return, CreateStateObject>},
    {107, "DestroyStateObject", Entry<107, Report, DestroyStateObject>},
    {108, "GetRaytracingAccelerationStructurePrebuildInfo", Entry<108, Report, OnlyForVideo<void, const void*, void*>>},
    {109, "CheckDriverMatchingIdentifier", Entry<109, Report, OnlyForVideo<u32, u32, const void*>>},
    {110, "GetShaderIdentifier", AnswerNothingOfStateObject},
    {111, "GetShaderStackSize", AnswerNothingOfStateObject},
    {112, "GetPipelineStackSize", AnswerNothingOfStateObject},
    {113, "SetPipelineStackSize", NoOpHandleCall},

    // Modes
    {114, "SetBackgroundProcessingMode", Entry<114, Report, SetBackgroundProcessingMode>},

    // Additions to state objects
    {115, "CalcPrivateAddToStateObjectSize", PrivateSize<115, GrownStateObjectBytes>},
    {116, "AddToStateObject", Entry<116, Return, AddToStateObject>},
    {117, "CreateSamplerFeedbackUnorderedAccessView", Entry<117, Report, CreateSamplerFeedbackUnorderedAccessView>},

    // Mesh shaders
    {118, "CreateAmplificationShader", Entry<118, Report, CreateShader<Amplification>>},
    {119, "CreateMeshShader", Entry<119, Report, CreateShader<Mesh>>},
    {120, "CalcPrivateMeshShaderSize", PrivateShaderSize<120>},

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
