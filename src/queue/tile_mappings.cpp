#include "queue/tile_mappings.h"

#include "core/adapter.h"
#include "resources/heap.h"

namespace BRIVO {

namespace {

using siblings::SkmTileRequest;

// Throws E_INVALIDARG unless the resource is reserved: others have no page tables of their own, so their
// tiles would be addresses of other memory.
siblings::SkmResourceInfo* ReservedLayout(const Resource& resource) {
    if (!resource.IsReserved()) throw Exception(E_INVALIDARG);
    return &resource.Layout();
}

void SetHeap(SkmTileRequest& request, const Heap& heap) {
    request.heap = heap.Layout();
    request.heapAllocation = heap.Allocation();
    request.heapHasNoLayout = heap.Layout() == nullptr;
}

// The memory-layout module needs a layout even without a heap: that of the resource's auxiliary surface or,
// if it has none, of a placeholder.
void SetHeapPlaceholder(SkmTileRequest& request, Resource& resource, const RuntimeMemory& memory) {
    request.heapIsPlaceholder = true;
    if (resource.HasAuxiliary(AuxMask::HierarchicalDepth) && resource.HierarchicalDepth()) {
        request.heap = resource.HierarchicalDepth().layout;
    } else if (resource.HasAuxiliary(AuxMask::MultisampleControl) && resource.Compression()) {
        request.heap = resource.Compression().layout;
    } else {
        const InternalBuffer& placeholder = resource.Placeholder().Get(memory, resource.Layout());
        request.heap = placeholder.layout;
        request.heapAllocation = placeholder.allocation;
    }
}

// The memory-layout module calls this for each step of a mapping.
HRESULT CollectTileOperation(void* device, siblings::SkmMappingOperation* operation) {
    const bool isBatched = operation->IsWellFormed() && operation->ChangesPages() &&
                           !static_cast<Device*>(device)->switches.tileUpdatesDirect;
    if (!isBatched) return ChangeReservedRange(device, operation);
    if (operation->context == nullptr || operation->context->batch == nullptr) return E_FAIL;
    return Guard([&] { static_cast<TileUpdateBatch*>(operation->context->batch)->Append(*operation); });
}

// If the module fails, the changes that are still in the batch are dropped.
void CarryOut(Device& device, const SkmTileRequest& request, siblings::SkmBatchContext& context) {
    siblings::SkmClient& client = device.memory.Layouts();
    const HRESULT result = CallOutside([&] {
        return client.operations->UpdateTileMappings(
            &client, device.adapter.block.runtimeAdapter, &device, &request, 1, &context,
            &TranslationTable::QueueCallbacks(), CollectTileOperation, nullptr, 0, 0);
    });
    if (result != S_OK) throw Exception(E_FAIL);
    static_cast<TileUpdateBatch*>(context.batch)->FinishTileUpdateBatch();
}

}  // namespace

void CommandQueue::ChangeTiles(const SkmTileRequest& request, BufferKind kind) {
    EngineContext& engine = engines_.ContextOf(kind);
    tileUpdates_.Begin(engine);
    siblings::SkmBatchContext context{.batch = &tileUpdates_};
    if (!device.switches.tileUpdatesInBatches) return CarryOut(device, request, context);

    TranslationTableTarget target{internalBatch_.BeginInternalBatch(), device.switches,
                                  device.PostSyncAddress()};
    context.queue = &target;
    context.batchFence = internalBatch_.Fence();
    context.batchFenceValue = internalBatch_.LastValue();
    // Submitted even after a failure: the module relies on the commands that it has written so far.
    const HRESULT result = Guard([&] { CarryOut(device, request, context); });
    internalBatch_.SubmitInternalBatch(engine, PrivateDataFor(kind));
    ThrowIfFailed(result);
}

void UpdateTileMappings(CommandQueue& queue, Resource& resource, u32 regionCount,
                        const ddi::TileCoordinate* starts, const ddi::TileRegionSize* sizes,
                        OrNull<Heap> heap, u32 rangeCount, const u32* rangeFlags, const u32* rangeOffsets,
                        const u32* rangeTileCounts, u32 flags) {
    if (rangeCount > 1) Require(rangeTileCounts);
    SkmTileRequest request{.destination = ReservedLayout(resource),
                           .regionCount = regionCount,
                           .starts = starts,
                           .sizes = sizes,
                           .rangeCount = rangeCount,
                           .rangeFlags = rangeFlags,
                           .rangeOffsets = rangeOffsets,
                           .rangeTileCounts = rangeTileCounts,
                           .flags = flags};
    if (heap != nullptr) {
        SetHeap(request, *heap);
    } else {
        SetHeapPlaceholder(request, resource, queue.device.memory);
    }
    queue.ChangeTiles(request, queue.LastKind());
}

void CopyTileMappings(CommandQueue& queue, Resource& destination, const ddi::TileCoordinate* start,
                      Resource& source, const ddi::TileCoordinate* sourceStart,
                      const ddi::TileRegionSize* size, u32 flags) {
    queue.ChangeTiles({.destination = ReservedLayout(destination),
                       .source = ReservedLayout(source),
                       .regionCount = 1,
                       .starts = start,
                       .sourceStarts = sourceStart,
                       .sizes = size,
                       .flags = flags},
                      BufferKind::Graphics);
}

}  // namespace BRIVO
