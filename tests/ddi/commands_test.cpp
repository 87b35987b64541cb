#include "tests/ddi/places.h"

#include "ddi/barriers.h"
#include "ddi/clears.h"
#include "ddi/command_list.h"
#include "ddi/command_queue.h"
#include "ddi/copies.h"
#include "ddi/draws.h"
#include "ddi/indirect.h"
#include "ddi/meta_commands.h"
#include "ddi/present.h"
#include "ddi/queries.h"
#include "ddi/tiles.h"
#include "entry/device/fence.h"
#include "entry/device/presentation.h"

// Records for queues, command lists, their commands, and presentation.

namespace ddi {
namespace {

using BRIVO::DisplayModeArguments, BRIVO::FenceArguments, BRIVO::GammaCaps, BRIVO::GammaCapsArguments,
    BRIVO::PresentDurationArguments;

constexpr Place CommandsDocumented[] = {
    {SIZE(CreateCommandQueueArguments), 24},  // D3D12DDIARG_CREATECOMMANDQUEUE_0050
    {AT(CreateCommandQueueArguments, flags), 0},
    {AT(CreateCommandQueueArguments, nodeMask), 4},
    {AT(CreateCommandQueueArguments, creationFlags), 8},
    {AT(CreateCommandQueueArguments, schedulingGroup), 16},
    {SIZE(CreateCommandListArguments), 24},  // D3D12DDIARG_CREATE_COMMAND_LIST_0040
    {AT(CreateCommandListArguments, type), 0},
    {AT(CreateCommandListArguments, engines), 4},
    {AT(CreateCommandListArguments, identifier), 8},
    {AT(CreateCommandListArguments, listFlags), 16},
    {AT(CreateCommandListArguments, nodeMask), 20},
    {SIZE(ResetCommandListArguments), 24},  // D3D12DDIARG_RESETCOMMANDLIST_0040
    {AT(ResetCommandListArguments, pool), 0},
    {AT(ResetCommandListArguments, identifier), 8},
    {AT(ResetCommandListArguments, listFlags), 16},
    {SIZE(IndirectArgument), 16},  // D3D12DDI_INDIRECT_ARGUMENT_DESC
    {AT(IndirectArgument, type), 0},
    {AT(IndirectArgument, slot), 4},
    {AT(IndirectArgument, firstValue), 8},
    {AT(IndirectArgument, valueCount), 12},
    {SIZE(CommandSignatureDescription), 32},  // D3D12DDIARG_CREATE_COMMAND_SIGNATURE_0001
    {AT(CommandSignatureDescription, byteStride), 0},
    {AT(CommandSignatureDescription, argumentCount), 4},
    {AT(CommandSignatureDescription, arguments), 8},
    {AT(CommandSignatureDescription, rootSignature), 16},
    {AT(CommandSignatureDescription, nodeMask), 24},
    {SIZE(QueryHeapDescription), 12},  // D3D12DDIARG_CREATE_QUERY_HEAP_0001
    {AT(QueryHeapDescription, type), 0},
    {AT(QueryHeapDescription, count), 4},
    {AT(QueryHeapDescription, nodeMask), 8},
    {SIZE(ResourceBarrier), 40},  // D3D12DDIARG_RESOURCE_BARRIER_0022
    {AT(ResourceBarrier, type), 0},
    {AT(ResourceBarrier, flags), 4},
    {AT(ResourceBarrier, resource), 8},
    {AT(ResourceBarrier, subresource), 16},
    {AT(ResourceBarrier, stateBefore), 20},
    {AT(ResourceBarrier, stateAfter), 24},
    {AT(ResourceBarrier, rangeEnd), 32},
    {SIZE(ImmediateWrite), 16},  // D3D12DDI_WRITEBUFFERIMMEDIATE_PARAMETER_0032
    {AT(ImmediateWrite, address), 0},
    {AT(ImmediateWrite, value), 8},
    {SIZE(Guid), 16},  // GUID
    {AT(Guid, data1), 0},
    {AT(Guid, data2), 4},
    {AT(Guid, data3), 6},
    {AT(Guid, data4), 8},
    {SIZE(MetaCommandDescription), 32},  // D3D12DDIARG_META_COMMAND_DESC
    {AT(MetaCommandDescription, Id), 0},
    {AT(MetaCommandDescription, Name), 16},
    {AT(MetaCommandDescription, InitializationDirtyState), 24},
    {AT(MetaCommandDescription, ExecutionDirtyState), 28},
    {SIZE(MetaCommandParameterDesc), 24},  // D3D12DDIARG_META_COMMAND_PARAMETER_DESC
    {AT(MetaCommandParameterDesc, Name), 0},
    {AT(MetaCommandParameterDesc, Type), 8},
    {AT(MetaCommandParameterDesc, Flags), 12},
    {AT(MetaCommandParameterDesc, RequiredResourceState), 16},
    {SIZE(MetaCommandQueryData), 48},  // D3D12DDICAPS_QUERY_META_COMMAND_CAPS_0061
    {AT(MetaCommandQueryData, CommandId), 0},
    {AT(MetaCommandQueryData, QueryInput), 16},
    {AT(MetaCommandQueryData, QueryInputSize), 24},
    {AT(MetaCommandQueryData, QueryOutput), 32},
    {AT(MetaCommandQueryData, QueryOutputSize), 40},
    {SIZE(PresentDescription), 72},  // D3D12DDIARG_PRESENT_0001
    {AT(PresentDescription, sources), 0},
    {AT(PresentDescription, sourceCount), 8},
    {AT(PresentDescription, destination), 16},
    {AT(PresentDescription, destinationSubresource), 24},
    {AT(PresentDescription, flags), 28},
    {AT(PresentDescription, flipInterval), 32},
    {AT(PresentDescription, presentSource), 36},
    {AT(PresentDescription, dirtyRects), 40},
    {AT(PresentDescription, dirtyRectCount), 48},
    {AT(PresentDescription, privateDataSize), 52},
    {AT(PresentDescription, privateData), 56},
    {AT(PresentDescription, optimizesForComposition), 64},
    {SIZE(PresentOutput), 536},  // D3D12DDI_PRESENT_0051
    {AT(PresentOutput, sourceAllocations), 0},
    {AT(PresentOutput, destinationAllocations), 260},
    {AT(PresentOutput, addedGpuWork), 520},
    {AT(PresentOutput, backBufferMultiplicity), 524},
    {AT(PresentOutput, overridesSyncInterval), 528},
    {AT(PresentOutput, syncInterval), 532},
    {SIZE(PresentContexts), 528},  // D3D12DDI_PRESENT_CONTEXTS_0051
    {AT(PresentContexts, context), 0},
    {AT(PresentContexts, furtherContextCount), 8},
    {AT(PresentContexts, furtherContexts), 16},
    {SIZE(PresentHardwareQueues), 528},  // D3D12DDI_PRESENT_HWQUEUES_0051
    {AT(PresentHardwareQueues, count), 0},
    {AT(PresentHardwareQueues, queues), 8},
    {SIZE(GammaCapsArguments), 16},  // DXGI_DDI_ARG_GET_GAMMA_CONTROL_CAPS
    {AT(GammaCapsArguments, device), 0},
    {AT(GammaCapsArguments, caps), 8},
    {SIZE(GammaCaps), 4116},  // DXGI_GAMMA_CONTROL_CAPABILITIES
    {AT(GammaCaps, hasScaleAndOffset), 0},
    {AT(GammaCaps, highestValue), 4},
    {AT(GammaCaps, lowestValue), 8},
    {AT(GammaCaps, controlPointCount), 12},
    {AT(GammaCaps, positions), 16},
    {SIZE(DisplayModeArguments), 24},  // DXGI_DDI_ARG_SETDISPLAYMODE
    {AT(DisplayModeArguments, device), 0},
    {AT(DisplayModeArguments, image), 8},
    {AT(DisplayModeArguments, subresource), 16},
    {SIZE(PresentDurationArguments), 24},  // DXGI_DDI_ARG_CHECKPRESENTDURATIONSUPPORT
    {AT(PresentDurationArguments, device), 0},
    {AT(PresentDurationArguments, target), 8},
    {AT(PresentDurationArguments, desired), 12},
    {AT(PresentDurationArguments, closestSmaller), 16},
    {AT(PresentDurationArguments, closestLarger), 20},
};

// The platform does not document these. Their offsets follow from older forms, from neighboring records and
// from what works.
constexpr Place CommandsUndocumented[] = {
    {SIZE(OlderCreateCommandQueueArguments), 24},  // D3D12DDIARG_CREATECOMMANDQUEUE_0001
    {AT(OlderCreateCommandQueueArguments, queue), 0},
    {AT(OlderCreateCommandQueueArguments, runtimeQueue), 8},
    {AT(OlderCreateCommandQueueArguments, flags), 16},
    {AT(OlderCreateCommandQueueArguments, nodeMask), 20},
    {SIZE(OlderCreateCommandAllocatorArguments), 16},  // D3D12DDIARG_CREATECOMMANDALLOCATOR
    {AT(OlderCreateCommandAllocatorArguments, allocator), 0},
    {AT(OlderCreateCommandAllocatorArguments, flags), 8},
    {SIZE(OlderCreateCommandListArguments), 48},  // D3D12DDIARG_CREATE_COMMAND_LIST_0001
    {AT(OlderCreateCommandListArguments, commandList), 0},
    {AT(OlderCreateCommandListArguments, runtimeCommandList), 8},
    {AT(OlderCreateCommandListArguments, allocator), 16},
    {AT(OlderCreateCommandListArguments, list), 24},
    {SIZE(OlderResetCommandListArguments), 32},  // D3D12DDIARG_RESETCOMMANDLIST
    {AT(OlderResetCommandListArguments, allocator), 0},
    {AT(OlderResetCommandListArguments, identifier), 16},
    {AT(OlderResetCommandListArguments, listFlags), 24},
    {SIZE(OlderResourceBarrier), 32},  // (resource barrier, interfaces 2 and 10)
    {AT(OlderResourceBarrier, type), 0},
    {AT(OlderResourceBarrier, flags), 4},
    {AT(OlderResourceBarrier, resource), 8},
    {AT(OlderResourceBarrier, subresource), 16},
    {AT(OlderResourceBarrier, stateBefore), 20},
    {AT(OlderResourceBarrier, stateAfter), 24},
    {SIZE(Rect), 16},  // D3D12DDI_RECT
    {AT(Rect, left), 0},
    {AT(Rect, top), 4},
    {AT(Rect, right), 8},
    {AT(Rect, bottom), 12},
    {SIZE(Box), 24},  // D3D12DDI_BOX
    {AT(Box, left), 0},
    {AT(Box, top), 4},
    {AT(Box, front), 8},
    {AT(Box, right), 12},
    {AT(Box, bottom), 16},
    {AT(Box, back), 20},
    {SIZE(CopyKind), 16},  // (copy kind of pfnCopyTextureRegion)
    {AT(CopyKind, kind), 0},
    {AT(CopyKind, footprint), 8},
    {SIZE(Footprint), 24},  // (footprint of pfnCopyTextureRegion)
    {AT(Footprint, format), 0},
    {AT(Footprint, width), 4},
    {AT(Footprint, height), 8},
    {AT(Footprint, depth), 12},
    {AT(Footprint, rowPitch), 16},
    {AT(Footprint, slicePitch), 20},
    {SIZE(DiscardRegion), 24},  // (discard region of pfnDiscardResource)
    {AT(DiscardRegion, rectCount), 0},
    {AT(DiscardRegion, rects), 8},
    {AT(DiscardRegion, firstSubresource), 16},
    {AT(DiscardRegion, subresourceCount), 20},
    {SIZE(Viewport), 24},  // D3D12DDI_VIEWPORT
    {AT(Viewport, left), 0},
    {AT(Viewport, top), 4},
    {AT(Viewport, width), 8},
    {AT(Viewport, height), 12},
    {AT(Viewport, minDepth), 16},
    {AT(Viewport, maxDepth), 20},
    {SIZE(IndexBufferView), 16},  // D3D12DDI_INDEX_BUFFER_VIEW
    {AT(IndexBufferView, address), 0},
    {AT(IndexBufferView, size), 8},
    {AT(IndexBufferView, format), 12},
    {SIZE(VertexBufferView), 16},  // D3D12DDI_VERTEX_BUFFER_VIEW
    {AT(VertexBufferView, address), 0},
    {AT(VertexBufferView, size), 8},
    {AT(VertexBufferView, stride), 12},
    {SIZE(StreamOutputBufferView), 24},  // D3D12DDI_STREAM_OUTPUT_BUFFER_VIEW
    {AT(StreamOutputBufferView, address), 0},
    {AT(StreamOutputBufferView, size), 8},
    {AT(StreamOutputBufferView, filledSizeAddress), 16},
    {SIZE(SamplePosition), 2},  // D3D12DDI_SAMPLE_POSITION
    {AT(SamplePosition, x), 0},
    {AT(SamplePosition, y), 1},
    {SIZE(TileCoordinate), 16},  // D3D12DDI_TILED_RESOURCE_COORDINATE
    {AT(TileCoordinate, x), 0},
    {AT(TileCoordinate, y), 4},
    {AT(TileCoordinate, z), 8},
    {AT(TileCoordinate, subresource), 12},
    {SIZE(TileRegionSize), 16},  // D3D12DDI_TILE_REGION_SIZE
    {AT(TileRegionSize, tileCount), 0},
    {AT(TileRegionSize, isBox), 4},
    {AT(TileRegionSize, width), 8},
    {AT(TileRegionSize, height), 12},
    {AT(TileRegionSize, depth), 14},
    {SIZE(PresentSource), 16},  // (surface of D3D12DDIARG_PRESENT_0001)
    {AT(PresentSource, resource), 0},
    {AT(PresentSource, subresource), 8},
    {SIZE(OldestPresentOutput), 1056},  // (present output, interfaces 2 and 10)
    {AT(OldestPresentOutput, sourceAllocation), 0},
    {AT(OldestPresentOutput, destinationAllocation), 4},
    {AT(OldestPresentOutput, context), 8},
    {AT(OldestPresentOutput, furtherContextCount), 16},
    {AT(OldestPresentOutput, furtherContexts), 24},
    {AT(OldestPresentOutput, furtherSourceAllocations), 536},
    {AT(OldestPresentOutput, furtherDestinationAllocations), 792},
    {AT(OldestPresentOutput, addedGpuWork), 1048},
    {AT(OldestPresentOutput, backBufferMultiplicity), 1052},
    {SIZE(OlderPresentOutput), 1064},  // (present output, interfaces 20 to 40)
    {AT(OlderPresentOutput, overridesSyncInterval), 1056},
    {AT(OlderPresentOutput, syncInterval), 1060},
    {SIZE(FenceArguments), 16},  // D3D12DDIARG_CREATE_FENCE
    {AT(FenceArguments, count), 0},
    {AT(FenceArguments, entries), 8},
};

TEST(RecordPlacesTest, OfCommandsMatchThePlatform) {
    ExpectPlaces(CommandsDocumented);
    ExpectPlaces(CommandsUndocumented);
}

}  // namespace
}  // namespace ddi
