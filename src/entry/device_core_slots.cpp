#include "descriptors/descriptor_copy.h"
#include "descriptors/shader_views.h"
#include "descriptors/target_views.h"
#include "entry/device/command_lists.h"
#include "entry/device/command_queues.h"
#include "entry/device/debug_allocations.h"
#include "entry/device/descriptor_entries.h"
#include "entry/device/device_options.h"
#include "entry/device/entry.h"
#include "entry/device/fence.h"
#include "entry/device/format_queries.h"
#include "entry/device/heap_mapping.h"
#include "entry/device/heap_resource_entries.h"
#include "entry/device/node_map.h"
#include "entry/device/pipeline_states.h"
#include "entry/device/residency.h"
#include "entry/device/resource_queries.h"
#include "entry/device/root_signatures.h"
#include "entry/device/sampler_entries.h"
#include "entry/device/shaders.h"
#include "entry/slots.h"

namespace BRIVO {

namespace {

using enum OnFailure;
using enum ddi::ShaderKind;

constexpr auto NotBuilt = DeviceEntryNotBuilt;

void NoOpHandleCall(HandleRecord*) {}

// Shaders are created in the same way, whatever their stage.
template <int Slot, ddi::ShaderKind Kind>
DeviceCoreSlot CreationOf() {
    return {Entry<Slot, Report, CreateShader<Kind>>,
            {{0xC0002, Entry<NotForVideo, Report, CreateOldestShader<Kind>>},
             {0xC000A, Entry<NotForVideo, Report, CreateOlderShader<Kind>>}}};
}

// clang-format off
const DeviceCoreSlot Slots[] = {
    // Formats
    {Entry<0, Report, CheckFormatSupport>},
    {Entry<1, Report, CheckMultisampleQualityLevels>},
    {Entry<2, Report, GetMipPacking>},

    // Fixed-function states
    {NotBuilt, {{0xC0002, CalcPrivateSize24}}},  // 3 CalcPrivateElementLayoutSize
    {NotBuilt, {{0xC0002, NotBuilt}}},  // 4 CreateElementLayout
    {NotBuilt},  // 5 DestroyElementLayout
    {NotBuilt, {{0xC0002, CalcPrivateSize24}}},  // 6 CalcPrivateBlendStateSize
    {NotBuilt, {{0xC0002, NotBuilt}}},  // 7 CreateBlendState
    {NotBuilt},  // 8 DestroyBlendState
    {NotBuilt, {{0xC000A, CalcPrivateSize24}}},  // 9 CalcPrivateDepthStencilStateSize
    {NotBuilt, {{0xC0002, NotBuilt}, {0xC000A, NotBuilt}}},  // 10 CreateDepthStencilState
    {NotBuilt},  // 11 DestroyDepthStencilState
    {NotBuilt, {{0xC0002, CalcPrivateSize24}}},  // 12 CalcPrivateRasterizerStateSize
    {NotBuilt, {{0xC0002, NotBuilt}}},  // 13 CreateRasterizerState
    {NotBuilt},  // 14 DestroyRasterizerState

    // Shaders
    {PrivateShaderSize<15>, {{0xC0002, PrivateOldestShaderSize}, {0xC000A, PrivateShaderSize<NotForVideo>}}},  // CalcPrivateShaderSize
    CreationOf<16, Vertex>(),
    CreationOf<17, Pixel>(),
    CreationOf<18, Geometry>(),
    CreationOf<19, Compute>(),
    {NotBuilt, {{0xC0002, NotBuilt}, {0xC000A, NotBuilt}}},  // 20 CalcPrivateGeometryShaderWithStreamOutputSize
    {NotBuilt, {{0xC0002, NotBuilt}, {0xC000A, NotBuilt}}},  // 21 CreateGeometryShaderWithStreamOutput
    {PrivateShaderSize<22>, {{0xC0002, PrivateOldestShaderSize}, {0xC000A, PrivateShaderSize<NotForVideo>}}},  // CalcPrivateTessellationShaderSize
    CreationOf<23, Hull>(),
    CreationOf<24, Domain>(),
    {Entry<25, Report, DestroyShader>},

    // Queues and allocators
    {PrivateSize<26>, {{0xC000A, CalcPrivateSize24}}},  // CalcPrivateCommandQueueSize
    {Entry<27, Return, CreateCommandQueue>, {{0xC000A, Entry<NotForVideo, Return, CreateOlderCommandQueue>}}},
    {Entry<28, Report, DestroyCommandQueue>},
    {PrivateSize<29>, {{0xC001E, PrivateSizeByArguments<29>}}},  // CalcPrivateCommandAllocatorSize
    {Entry<30, Return, CreateCommandAllocator>, {{0xC001E, Entry<30, Return, CreateCommandAllocatorAndPool>}}},
    {Entry<31, Report, DestroyCommandAllocator>},
    {Entry<32, Report, ResetCommandAllocator>, {{0xC001E, ResetCommandAllocatorAlone}}},

    // Pipeline states
    {PrivateSize<33>, {{0xC0014, CalcPrivateSize24}}},  // CalcPrivatePipelineStateSize
    {Entry<34, Return, CreatePipelineState>,
     {{0xC0002, Entry<NotForVideo, Return, CreateOldestPipelineState>},
      {0xC000A, Entry<NotForVideo, Return, CreateUnnamedPipelineState>},
      {0xC0014, Entry<NotForVideo, Return, CreatePipelineState>}}},
    {Entry<35, Report, DestroyPipelineState>},

    // Command lists
    {PrivateSizeByArguments<36>},  // CalcPrivateCommandListSize
    {Entry<NotForVideo, Return, CreateCommandList>, {{0xC001E, Entry<NotForVideo, Return, CreateCommandListWithAllocator>}}},
    {Entry<NotForVideo, Report, DestroyCommandList>},

    // Fences
    {PrivateSize<39>},  // CalcPrivateFenceSize
    {Entry<40, Return, CreateFence>},
    {Entry<41, Report, DestroyFence>},

    // Descriptors
    {PrivateSizeByArguments<42>},  // CalcPrivateDescriptorHeapSize
    {Entry<43, Return, CreateDescriptorHeap>},
    {Entry<44, Report, DestroyDescriptorHeap>},
    {Entry<45, Report, GetDescriptorSizeInBytes>},
    {Entry<46, Report, GetCpuDescriptorHandleForHeapStart>},
    {Entry<47, Report, GetGpuDescriptorHandleForHeapStart>},
    {Entry<48, Report, CreateShaderResourceView>},
    {Entry<49, Report, CreateConstantBufferView>},
    {Entry<50, Report, CreateSampler>},
    {Entry<51, Report, CreateUnorderedAccessView>},
    {Entry<52, Report, CreateRenderTargetView>},
    {Entry<53, Report, CreateDepthStencilView>},

    // Root signatures
    {PrivateSize<54>, {{0xC0002, CalcPrivateSize24}}},  // CalcPrivateRootSignatureSize
    {Entry<55, Return, CreateRootSignature>, {{0xC0002, Entry<NotForVideo, Return, CreateOlderRootSignature>}}},
    {Entry<56, Report, DestroyRootSignature>},

    // Heaps and resources
    {Entry<NotForVideo, Return, MapHeap>},
    {Entry<NotForVideo, Report, UnmapHeap>},
    {Entry<NotForVideo, Report, CalcPrivateHeapAndResourceSizes>, {{0xC0014, Entry<NotForVideo, Report, CalcOlderPrivateHeapAndResourceSizes>}}},
    {Entry<NotForVideo, Return, CreateHeapAndResource>, {{0xC0014, Entry<NotForVideo, Return, CreateOlderHeapAndResource>}}},
    {Entry<61, Report, DestroyHeapAndResource>},
    {Entry<NotForVideo, Return, MakeResident>},
    {Entry<63, Return, Evict>},
    {Entry<NotForVideo, Report, CalcPrivateOpenedHeapAndResourceSizes>},
    {Entry<65, Return, OpenHeapAndResource>, {{0xC001E, Entry<65, Return, OpenOlderHeapAndResource>}}},
    {Entry<NotForVideo, Report, CopyDescriptors>},
    {Entry<67, Report, CopyDescriptorsSimple>},

    // Query heaps and command signatures
    {NotBuilt},  // 68 CalcPrivateQueryHeapSize
    {NotBuilt},  // 69 CreateQueryHeap
    {NotBuilt},  // 70 DestroyQueryHeap
    {NotBuilt},  // 71 CalcPrivateCommandSignatureSize
    {NotBuilt},  // 72 CreateCommandSignature
    {NotBuilt},  // 73 DestroyCommandSignature

    // Queries about resources
    {Entry<74, Report, CheckResourceVirtualAddress>},
    {Entry<75, Report, CheckResourceAllocationInfo>,
     {{0xC000A, Entry<NotForVideo, Report, CheckResourceAllocationInfoV1>}}},
    {Entry<76, Report, CheckSubresourceInfo>},
    {Entry<77, Report, CheckExistingResourceAllocationInfo>, {{0xC000A, Entry<NotForVideo, Report, CheckExistingResourceAllocationInfoV1>}}},
    {Entry<78, Return, OfferResources>},
    {Entry<79, Return, ReclaimResources>},

    // The rest of the oldest interface
    {Entry<80, Report, OnlyForVideo<u32>>},  // GetImplicitPhysicalAdapterMask
    {Entry<81, Report, OnlyForVideo<u32, const void*>>},  // GetPresentPrivateDriverDataSize
    {Entry<82, Report, QueryNodeMap>},
    {NotBuilt},  // 83 RetrieveShaderComment
    {Entry<84, Report, CheckResourceAllocationHandle>},

    // Pipeline libraries
    {NotBuilt},  // 85 CalcPrivatePipelineLibrarySize
    {NotBuilt},  // 86 CreatePipelineLibrary
    {NotBuilt},  // 87 DestroyPipelineLibrary
    {NotBuilt},  // 88 AddPipelineStateToLibrary
    {NotBuilt},  // 89 CalcSerializedLibrarySize
    {NotBuilt},  // 90 SerializeLibrary

    // Tools
    {Entry<91, Report, GetDebugAllocationInfo>},

    // Command pools
    {PrivateSize<92>},  // CalcPrivateCommandPoolSize
    {Entry<93, Return, CreateCommandPool>},
    {Entry<94, Report, DestroyCommandPool>},
    {Entry<95, Report, SetObjectTargetPool>},

    // Protected content
    {PrivateSize<96, 0>},  // CalcPrivateProtectedResourceSessionSize
    {Entry<97, Return, OnlyForVideo<void, const void*, HandleRecord*, u64>>},  // CreateProtectedResourceSession
    {Entry<98, Report, OnlyForVideo<void, HandleRecord*>>},  // DestroyProtectedResourceSession

    // Meta-commands
    {NotBuilt},  // 99 EnumerateMetaCommands
    {NotBuilt},  // 100 EnumerateMetaCommandParameters
    {NotBuilt},  // 101 CalcPrivateMetaCommandSize
    {NotBuilt},  // 102 CreateMetaCommand
    {NotBuilt},  // 103 DestroyMetaCommand
    {NotBuilt},  // 104 GetMetaCommandRequiredParameterInfo

    // State objects
    {NotBuilt},  // 105 CalcPrivateStateObjectSize
    {NotBuilt},  // 106 CreateStateObject
    {NotBuilt},  // 107 DestroyStateObject
    {NotBuilt},  // 108 GetRaytracingAccelerationStructurePrebuildInfo
    {NotBuilt},  // 109 CheckDriverMatchingIdentifier
    {NotBuilt},  // 110 GetShaderIdentifier
    {NotBuilt},  // 111 GetShaderIdentifier
    {NotBuilt},  // 112 GetPipelineStackSize
    {NoOpHandleCall},

    // Modes
    {Entry<114, Report, SetBackgroundProcessingMode>},

    // Additions to state objects
    {NotBuilt},  // 115 CalcPrivateAddToStateObjectSize
    {NotBuilt},  // 116 AddToStateObject
    {Entry<117, Report, CreateSamplerFeedbackUnorderedAccessView>},

    // Mesh shaders
    {Entry<118, Report, CreateShader<Amplification>>},
    {Entry<119, Report, CreateShader<Mesh>>},
    {PrivateShaderSize<120>},  // CalcPrivateMeshShaderSize

    // Video
    {Entry<121, Report, OnlyForVideo<void, u32>>},  // ForwardDeviceUintToVideoModule
};

const EntryPoint SlotsOfOldestInterface[] = {
    NotBuilt,  // GetPipelineStateCachedBlob
    NotBuilt,  // FreePipelineStateCachedBlob
    NotBuilt,  // CalcPrivateCachedPipelineStateSize
    NotBuilt,  // CreatePipelineStateFromCachedBlob
};
// clang-format on

}  // namespace

const std::span<const DeviceCoreSlot> DeviceCoreSlots = Slots;
const std::span<const EntryPoint> CachedBlobSlots = SlotsOfOldestInterface;

}  // namespace BRIVO
