#include "tests/ddi/places.h"

#include "ddi/command_list.h"
#include "ddi/debug_allocations.h"
#include "ddi/descriptors.h"
#include "ddi/residency.h"
#include "ddi/resources.h"

// Records for heaps, resources, residency and descriptors.

namespace ddi {
namespace {

constexpr Place ObjectsDocumented[] = {
    {SIZE(HeapDescription), 40},  // D3D12DDIARG_CREATEHEAP_0001
    {AT(HeapDescription, size), 0},
    {AT(HeapDescription, alignment), 8},
    {AT(HeapDescription, memoryPool), 16},
    {AT(HeapDescription, cpuPageProperty), 20},
    {AT(HeapDescription, flags), 24},
    {AT(HeapDescription, creationNodes), 28},
    {AT(HeapDescription, visibleNodes), 32},
    {SIZE(ResourceDescription), 72},  // D3D12DDIARG_CREATERESOURCE_0003
    {AT(ResourceDescription, placementBuffer), 0},
    {AT(ResourceDescription, dimension), 16},
    {AT(ResourceDescription, width), 24},
    {AT(ResourceDescription, height), 32},
    {AT(ResourceDescription, depthOrArraySize), 36},
    {AT(ResourceDescription, mipCount), 38},
    {AT(ResourceDescription, format), 40},
    {AT(ResourceDescription, sampleCount), 44},
    {AT(ResourceDescription, layout), 52},
    {AT(ResourceDescription, flags), 56},
    {AT(ResourceDescription, initialState), 60},
    {AT(ResourceDescription, rowMajorLayout), 64},
    {SIZE(CastableResourceDescription), 96},  // D3D12DDIARG_CREATERESOURCE_0088
    {AT(CastableResourceDescription, feedbackRegion), 72},
    {AT(CastableResourceDescription, castableFormatCount), 84},
    {AT(CastableResourceDescription, castableFormats), 88},
    {SIZE(ClearValue), 20},  // D3D12DDI_CLEAR_VALUES
    {AT(ClearValue, format), 0},
    {AT(ClearValue, channels), 4},
    {SIZE(HeapAndResourceSizes), 16},  // D3D12DDI_HEAP_AND_RESOURCE_SIZES
    {AT(HeapAndResourceSizes, heap), 0},
    {AT(HeapAndResourceSizes, resource), 8},
    {SIZE(OpenedAllocation), 80},  // D3DDDI_OPENALLOCATIONINFO2
    {AT(OpenedAllocation, allocation), 0},
    {AT(OpenedAllocation, privateData), 8},
    {AT(OpenedAllocation, privateDataSize), 16},
    {AT(OpenedAllocation, gpuAddress), 24},
    {SIZE(ResourceAllocationInfo), 48},  // D3D12DDI_RESOURCE_ALLOCATION_INFO_0022
    {AT(ResourceAllocationInfo, size), 0},
    {AT(ResourceAllocationInfo, headerSize), 8},
    {AT(ResourceAllocationInfo, auxiliarySize), 16},
    {AT(ResourceAllocationInfo, alignment), 24},
    {AT(ResourceAllocationInfo, headerAlignment), 28},
    {AT(ResourceAllocationInfo, auxiliaryAlignment), 32},
    {AT(ResourceAllocationInfo, layout), 36},
    {AT(ResourceAllocationInfo, swizzleTransitions), 40},
    {SIZE(MakeObjectsResident), 56},  // D3D12DDIARG_MAKERESIDENT_0001
    {AT(MakeObjectsResident, adapterCount), 0},
    {AT(MakeObjectsResident, pagingQueues), 8},
    {AT(MakeObjectsResident, count), 16},
    {AT(MakeObjectsResident, objects), 24},
    {AT(MakeObjectsResident, flags), 32},
    {AT(MakeObjectsResident, pagingFenceValue), 40},
    {AT(MakeObjectsResident, waitMask), 48},
    {SIZE(EvictObjects), 24},  // D3D12DDIARG_EVICT
    {AT(EvictObjects, count), 0},
    {AT(EvictObjects, objects), 8},
    {AT(EvictObjects, flags), 16},
    {SIZE(OfferObjects), 24},  // D3D12DDIARG_OFFERRESOURCES
    {AT(OfferObjects, count), 0},
    {AT(OfferObjects, objects), 8},
    {AT(OfferObjects, priority), 16},
    {SIZE(DepthStencilViewDescription), 32},  // D3D12DDIARG_CREATE_DEPTH_STENCIL_VIEW
    {AT(DepthStencilViewDescription, resource), 0},
    {AT(DepthStencilViewDescription, format), 8},
    {AT(DepthStencilViewDescription, dimension), 12},
    {AT(DepthStencilViewDescription, flags), 16},
    {AT(DepthStencilViewDescription, mip), 20},
    {AT(DepthStencilViewDescription, firstSlice), 24},
    {AT(DepthStencilViewDescription, arraySize), 28},
};

// The platform does not document these. Their offsets follow from older forms, from neighboring records and
// from what works.
constexpr Place ObjectsUndocumented[] = {
    {SIZE(BufferPlacement), 16},  // D3D12DDIARG_HRESOURCE_PLACEMENT
    {AT(BufferPlacement, resource), 0},
    {AT(BufferPlacement, offset), 8},
    {SIZE(OpenHeapAndResourceArguments), 40},  // D3D12DDIARG_OPENHEAP_0003
    {AT(OpenHeapAndResourceArguments, count), 0},
    {AT(OpenHeapAndResourceArguments, allocations), 8},
    {AT(OpenHeapAndResourceArguments, kernelResource), 16},
    {AT(OpenHeapAndResourceArguments, privateData), 24},
    {AT(OpenHeapAndResourceArguments, privateDataSize), 32},
    {AT(OpenHeapAndResourceArguments, initialState), 36},
    {SIZE(SubresourceInfo), 32},  // D3D12DDI_SUBRESOURCE_INFO
    {AT(SubresourceInfo, offset), 0},
    {AT(SubresourceInfo, rowPitch), 8},
    {AT(SubresourceInfo, depthPitch), 16},
    {AT(SubresourceInfo, tileX), 24},
    {AT(SubresourceInfo, tileY), 26},
    {SIZE(ResourceAllocationInfoV1), 56},  // D3D12DDI_RESOURCE_ALLOCATION_INFO
    {AT(ResourceAllocationInfoV1, size), 0},
    {AT(ResourceAllocationInfoV1, headerSize), 8},
    {AT(ResourceAllocationInfoV1, auxiliarySize), 16},
    {AT(ResourceAllocationInfoV1, alignment), 24},
    {AT(ResourceAllocationInfoV1, headerAlignment), 32},
    {AT(ResourceAllocationInfoV1, swizzleTransitions1To4), 36},
    {AT(ResourceAllocationInfoV1, auxiliaryAlignment), 40},
    {AT(ResourceAllocationInfoV1, layout), 48},
    {AT(ResourceAllocationInfoV1, swizzleTransition0), 52},
    {SIZE(TypedHandle), 16},  // D3D12DDI_HANDLE_AND_TYPE
    {AT(TypedHandle, handle), 0},
    {AT(TypedHandle, type), 8},
    {SIZE(ReclaimObjects), 56},  // D3D12DDIARG_RECLAIMRESOURCES_0001
    {AT(ReclaimObjects, adapterCount), 0},
    {AT(ReclaimObjects, pagingQueues), 8},
    {AT(ReclaimObjects, count), 16},
    {AT(ReclaimObjects, objects), 24},
    {AT(ReclaimObjects, results), 32},
    {AT(ReclaimObjects, pagingFenceValue), 40},
    {AT(ReclaimObjects, waitMask), 48},
    {SIZE(DebugAddressRange), 24},  // D3D12DDI_DEBUG_VIRTUAL_ADDRESS_ALLOCATION_INFO_0012
    {AT(DebugAddressRange, kind), 0},
    {AT(DebugAddressRange, start), 8},
    {AT(DebugAddressRange, end), 16},
    {SIZE(DebugAllocation), 24},  // D3D12DDI_DEBUG_KMT_ALLOCATION_INFO_0014
    {AT(DebugAllocation, kind), 0},
    {AT(DebugAllocation, allocation), 4},
    {AT(DebugAllocation, offset), 8},
    {AT(DebugAllocation, size), 16},
    {SIZE(DescriptorHeapDescription), 16},  // D3D12DDIARG_CREATE_DESCRIPTOR_HEAP_0001
    {AT(DescriptorHeapDescription, type), 0},
    {AT(DescriptorHeapDescription, count), 4},
    {AT(DescriptorHeapDescription, flags), 8},
    {AT(DescriptorHeapDescription, nodeMask), 12},
    {SIZE(ConstantBufferViewDescription), 16},  // D3D12DDI_CONSTANT_BUFFER_VIEW_DESC
    {AT(ConstantBufferViewDescription, address), 0},
    {AT(ConstantBufferViewDescription, size), 8},
    {SIZE(ShaderResourceViewDescription), 48},  // D3D12DDIARG_CREATE_SHADER_RESOURCE_VIEW_0002
    {AT(ShaderResourceViewDescription, resource), 0},
    {AT(ShaderResourceViewDescription, format), 8},
    {AT(ShaderResourceViewDescription, dimension), 12},
    {AT(ShaderResourceViewDescription, componentMapping), 16},
    {AT(ShaderResourceViewDescription, buffer.firstElement), 24},
    {AT(ShaderResourceViewDescription, buffer.elementCount), 32},
    {AT(ShaderResourceViewDescription, buffer.stride), 36},
    {AT(ShaderResourceViewDescription, buffer.flags), 40},
    {AT(ShaderResourceViewDescription, texture1D.firstMip), 24},
    {AT(ShaderResourceViewDescription, texture1D.firstSlice), 28},
    {AT(ShaderResourceViewDescription, texture1D.mipCount), 32},
    {AT(ShaderResourceViewDescription, texture1D.arraySize), 36},
    {AT(ShaderResourceViewDescription, texture1D.minLod), 40},
    {AT(ShaderResourceViewDescription, texture2D.firstMip), 24},
    {AT(ShaderResourceViewDescription, texture2D.firstSlice), 28},
    {AT(ShaderResourceViewDescription, texture2D.mipCount), 32},
    {AT(ShaderResourceViewDescription, texture2D.arraySize), 36},
    {AT(ShaderResourceViewDescription, texture2D.plane), 40},
    {AT(ShaderResourceViewDescription, texture2D.minLod), 44},
    {AT(ShaderResourceViewDescription, texture3D.firstMip), 24},
    {AT(ShaderResourceViewDescription, texture3D.mipCount), 28},
    {AT(ShaderResourceViewDescription, texture3D.minLod), 32},
    {AT(ShaderResourceViewDescription, cube.firstMip), 24},
    {AT(ShaderResourceViewDescription, cube.mipCount), 28},
    {AT(ShaderResourceViewDescription, cube.firstFace), 32},
    {AT(ShaderResourceViewDescription, cube.cubeCount), 36},
    {AT(ShaderResourceViewDescription, cube.minLod), 40},
    {AT(ShaderResourceViewDescription, accelerationStructure.address), 24},
    {SIZE(UnorderedAccessViewDescription), 56},  // D3D12DDIARG_CREATE_UNORDERED_ACCESS_VIEW_0002
    {AT(UnorderedAccessViewDescription, resource), 0},
    {AT(UnorderedAccessViewDescription, format), 8},
    {AT(UnorderedAccessViewDescription, dimension), 12},
    {AT(UnorderedAccessViewDescription, buffer.counter), 16},
    {AT(UnorderedAccessViewDescription, buffer.firstElement), 24},
    {AT(UnorderedAccessViewDescription, buffer.elementCount), 32},
    {AT(UnorderedAccessViewDescription, buffer.stride), 36},
    {AT(UnorderedAccessViewDescription, buffer.counterOffset), 40},
    {AT(UnorderedAccessViewDescription, buffer.flags), 48},
    {AT(UnorderedAccessViewDescription, texture.mip), 16},
    {AT(UnorderedAccessViewDescription, texture.firstSlice), 20},
    {AT(UnorderedAccessViewDescription, texture.sliceCount), 24},
    {AT(UnorderedAccessViewDescription, texture.plane), 28},
    {SIZE(RenderTargetViewDescription), 32},  // D3D12DDIARG_CREATE_RENDER_TARGET_VIEW_0002
    {AT(RenderTargetViewDescription, resource), 0},
    {AT(RenderTargetViewDescription, format), 8},
    {AT(RenderTargetViewDescription, dimension), 12},
    {AT(RenderTargetViewDescription, buffer.firstElement), 16},
    {AT(RenderTargetViewDescription, buffer.elementCount), 24},
    {AT(RenderTargetViewDescription, texture.mip), 16},
    {AT(RenderTargetViewDescription, texture.firstSlice), 20},
    {AT(RenderTargetViewDescription, texture.sliceCount), 24},
    {AT(RenderTargetViewDescription, texture.plane), 28},
    {SIZE(SamplerDescription), 52},  // D3D12DDI_SAMPLER_DESC
    {AT(SamplerDescription, filter), 0},
    {AT(SamplerDescription, addressU), 4},
    {AT(SamplerDescription, addressV), 8},
    {AT(SamplerDescription, addressW), 12},
    {AT(SamplerDescription, mipLodBias), 16},
    {AT(SamplerDescription, maxAnisotropy), 20},
    {AT(SamplerDescription, comparisonFunction), 24},
    {AT(SamplerDescription, borderColor), 28},
    {AT(SamplerDescription, minLod), 44},
    {AT(SamplerDescription, maxLod), 48},
    {SIZE(CreateSamplerArguments), 8},  // D3D12DDIARG_CREATE_SAMPLER
    {AT(CreateSamplerArguments, description), 0},
};

TEST(RecordPlacesTest, OfObjectsMatchThePlatform) {
    ExpectPlaces(ObjectsDocumented);
    ExpectPlaces(ObjectsUndocumented);
}

}  // namespace
}  // namespace ddi
