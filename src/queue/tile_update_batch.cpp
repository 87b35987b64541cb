#include "queue/tile_update_batch.h"

#include <algorithm>

namespace BRIVO {

using siblings::SkmMappingOperation;
using siblings::SkmTileUpdate;

struct TileUpdateBatch::List {
    static constexpr u32 Capacity = 1024;

    u32 count;
    SkmTileUpdate updates[Capacity];
    u64 driverProtections[Capacity];
    u64 tags[Capacity];
};

TileUpdateBatch::TileUpdateBatch(const Device& device) : device_(device), fence_(device) {}

TileUpdateBatch::~TileUpdateBatch() = default;

void TileUpdateBatch::Begin(const EngineContext& context) {
    if (!lists_) lists_ = std::make_unique_for_overwrite<Lists>();
    for (List& list : *lists_) list.count = 0;
    context_ = &context;
}

void TileUpdateBatch::Append(const SkmMappingOperation& operation) {
    FlushTileUpdateBatch(List::Capacity);
    if (operation.kind == SkmMappingOperation::MapPages) {
        const auto& map = operation.map;
        if (map.size > map.rangeSize || map.rangeOffset > map.rangeSize - map.size) return;
        const SkmTileUpdate update{.kind = SkmTileUpdate::Map,
                                   .address = map.rangeAddress + map.rangeOffset,
                                   .size = map.size,
                                   .target = static_cast<u32>(map.allocation),
                                   .allocationOffset = map.allocationOffset,
                                   .allocationSize = map.size};
        Append(map.list, update, map.driverProtection, operation.context);
    } else if (operation.kind == SkmMappingOperation::UnmapPages) {
        const auto& unmap = operation.unmap;
        const SkmTileUpdate update{.kind = SkmTileUpdate::Unmap,
                                   .address = unmap.address,
                                   .size = unmap.size,
                                   .target = SkmTileUpdate::ReadsZero};
        Append(unmap.list, update, 0, operation.context);
    } else {
        const auto& copy = operation.copy;
        const SkmTileUpdate update{.kind = SkmTileUpdate::Copy,
                                   .address = copy.source,
                                   .size = copy.size,
                                   .target = copy.destination};
        Append(copy.list, update, 0, operation.context);
    }
}

void TileUpdateBatch::Append(u32 number, const SkmTileUpdate& update, u64 driverProtection, const void* tag) {
    if (number >= lists_->size()) throw Exception(E_FAIL);
    List& list = (*lists_)[number];
    list.updates[list.count] = update;
    list.driverProtections[list.count] = driverProtection;
    list.tags[list.count] = reinterpret_cast<u64>(tag);
    ++list.count;
}

void TileUpdateBatch::FinishTileUpdateBatch() {
    FlushTileUpdateBatch(1);
}

void TileUpdateBatch::FlushTileUpdateBatch(u32 minCount) {
    const auto isDue = [minCount](const List& list) { return list.count >= minCount; };
    if (std::ranges::none_of(*lists_, isDue)) return;

    if (isWaitMissing_) AwaitChanges();
    context_->SignalQueueFenceOnGpu(fence_.Handle(), nextValue_);
    HRESULT result = S_OK;
    for (List& list : *lists_) {
        if (isDue(list) && !Failed(result)) result = HandOver(list);
    }
    // Also after a failure: later work must not overtake the changes that were already handed over.
    if (device_.switches.fenceOnTileUpdate) AwaitChanges();
    ThrowIfFailed(result);
}

// Has the context wait for the changes. If that fails, the next changes begin with it: their first signal
// could otherwise come before the last one of these changes, which would then lower the fence for good.
void TileUpdateBatch::AwaitChanges() {
    isWaitMissing_ = true;
    context_->WaitQueueFenceOnGpu(fence_.Handle(), nextValue_);
    isWaitMissing_ = false;
    ++nextValue_;
}

// If the list is refused, it does not signal the fence, so `nextValue_` stays as it is.
HRESULT TileUpdateBatch::HandOver(List& list) {
    const bool isFenced = device_.switches.fenceOnTileUpdate;
    const siblings::SkmTileBatch batch{.context = context_->ContextHandle(),
                                       .fence = fence_.Handle(),
                                       .count = std::exchange(list.count, 0),
                                       .updates = list.updates,
                                       .driverProtections = list.driverProtections,
                                       .fenceValue = isFenced ? nextValue_ : 0};
    return Guard([&] {
        siblings::SkmTranslationTable* table = device_.translationTable.Get();
        if (table == nullptr) throw Exception(E_FAIL);
        ThrowIfFailed(
            CallOutside([&] { return table->operations->UpdateTiles(table, list.tags, &batch, 0); }));
        if (isFenced) ++nextValue_;
    });
}

}  // namespace BRIVO
