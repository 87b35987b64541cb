#include "translation_table.h"

#include <vector>

#include "control.h"

namespace layout {

namespace {

using namespace siblings;

class TranslationTable : public SkmTranslationTable {
  public:
    TranslationTable(const SkmDeviceBinding& device, const SkmQueueCallbacks& callbacks);
    ~TranslationTable() { --control.alive.translationTables; }
    TranslationTable(const TranslationTable&) = delete;
    TranslationTable& operator=(const TranslationTable&) = delete;

    HRESULT ReserveRange(SkmReserveRangeRequest& request);
    HRESULT ReleaseRange(const SkmReleaseRangeRequest& request);
    HRESULT MapPages(const SkmMapPagesRequest& request);
    HRESULT UpdateTiles(const SkmTileBatch& batch, SkmBatchContext& caller);
    void WriteInitialWork(void* queue) const;

  private:
    HRESULT WaitForPaging(u64 fenceValue);

    SkmDeviceBinding device_;
    SkmQueueCallbacks callbacks_;
};

TranslationTable& Of(SkmTranslationTable* table) {
    return *static_cast<TranslationTable*>(table);
}

constexpr SkmTranslationTableOperations Operations{
    .HasInitialWork = [](SkmTranslationTable*) { return control.initialWorkAddress != 0; },
    .Flush = [](SkmTranslationTable*, u64, u64) { Record([](auto& log) { ++log.flushes; }); },
    .WriteInitialWork = [](SkmTranslationTable* table, void* queue,
                           u64) { Of(table).WriteInitialWork(queue); },
    .ReserveRange = [](SkmTranslationTable* table, SkmBatchContext*, SkmReserveRangeRequest* request,
                       u32) { return Of(table).ReserveRange(*request); },
    .MapPages = [](SkmTranslationTable* table, const SkmMapPagesRequest* request,
                   u32) { return Of(table).MapPages(*request); },
    .UpdateTiles =
        [](SkmTranslationTable* table, const u64* tags, const SkmTileBatch* batch, u64) {
            return Of(table).UpdateTiles(*batch, *reinterpret_cast<SkmBatchContext*>(tags[batch->count - 1]));
        },
    .ReleaseRange = [](SkmTranslationTable* table, const SkmReleaseRangeRequest* request,
                       u32) { return Of(table).ReleaseRange(*request); }};

TranslationTable::TranslationTable(const SkmDeviceBinding& device, const SkmQueueCallbacks& callbacks)
    : SkmTranslationTable{&Operations}, device_(device), callbacks_(callbacks) {
    ++control.alive.translationTables;
}

HRESULT TranslationTable::ReserveRange(SkmReserveRangeRequest& request) {
    if (IsMadeToFail()) return E_OUTOFMEMORY;
    if (LayoutBeingReserved != nullptr && sim::NeedsRangeWithMemory(*LayoutBeingReserved))
        request.driverProtection = sim::RangeWithMemory;
    const HRESULT result = device_.ReserveGpuAddress(device_.runtimeDevice, &request);
    if (Failed(result) && result != E_PENDING) return result;
    ++control.alive.ranges;
    return S_OK;
}

HRESULT TranslationTable::ReleaseRange(const SkmReleaseRangeRequest& request) {
    --control.alive.ranges;
    const ddi::FreeGpuAddressArguments arguments{.address = request.address, .size = request.size};
    return device_.FreeGpuAddress(device_.runtimeDevice, &arguments);
}

HRESULT TranslationTable::WaitForPaging(u64 fenceValue) {
    const ddi::WaitFromCpuArguments wait{.count = 1, .fences = &device_.pagingFence, .values = &fenceValue};
    return device_.WaitFromCpu(device_.runtimeDevice, &wait);
}

HRESULT TranslationTable::MapPages(const SkmMapPagesRequest& request) {
    if (IsMadeToFail()) return E_OUTOFMEMORY;
    ddi::MapGpuAddressArguments arguments{.pagingQueue = device_.pagingQueue,
                                          .base = request.address,
                                          .allocation = request.allocation,
                                          .offsetInPages = request.offsetInPages,
                                          .sizeInPages = request.sizeInPages,
                                          .protection = request.protection};
    const HRESULT result = device_.MapGpuAddress(device_.runtimeDevice, &arguments);
    return result == E_PENDING ? WaitForPaging(arguments.pagingFenceValue) : result;
}

// Translates an update for a kernel-mode driver that keeps the page tables of tiles itself.
SkmMappingOperation Translate(const SkmTileUpdate& update, u64 driverProtection, SkmBatchContext& caller) {
    SkmMappingOperation operation{
        .version = SkmMappingOperation::Version, .code = SkmMappingOperation::Code, .context = &caller};
    if (update.kind == SkmTileUpdate::Map) {
        operation.kind = SkmMappingOperation::MapPages;
        operation.map = {.allocation = update.target,
                         .allocationOffset = update.allocationOffset,
                         .rangeAddress = update.address,
                         .rangeSize = update.size,
                         .size = update.size,
                         .driverProtection = driverProtection};
    } else if (update.kind == SkmTileUpdate::Unmap) {
        operation.kind = SkmMappingOperation::UnmapPages;
        operation.unmap = {.address = update.address, .size = update.size};
    } else {
        operation.kind = SkmMappingOperation::CopyPages;
        operation.copy = {.source = update.address, .size = update.size, .destination = update.target};
    }
    return operation;
}

// Without a fence value, the changes take place at the end of the internal batch that the queue has open.
HRESULT TranslationTable::UpdateTiles(const SkmTileBatch& batch, SkmBatchContext& caller) {
    if (IsMadeToFail()) return E_OUTOFMEMORY;
    if (batch.fenceValue != 0) {
        const ddi::UpdateGpuAddressArguments arguments{.context = batch.context,
                                                       .fence = batch.fence,
                                                       .count = batch.count,
                                                       .operations = batch.updates,
                                                       .fenceValue = batch.fenceValue};
        return device_.UpdateGpuAddress(device_.runtimeDevice, &arguments);
    }
    for (u32 i = 0; i < batch.count; ++i) {
        SkmMappingOperation operation = Translate(batch.updates[i], batch.driverProtections[i], caller);
        ddi::EscapeArguments arguments{
            .device = device_.runtimeDevice, .data = &operation, .size = sizeof operation};
        const HRESULT result = device_.Escape(device_.runtimeAdapter, &arguments);
        if (Failed(result)) return result;
    }
    return S_OK;
}

// Calls every callback, so that the queue's batch writes the dwords 1 to 7.
void TranslationTable::WriteInitialWork(void* queue) const {
    constexpr u64 GeneralRegisterPair = 0x00002604'00002600;
    const u64 address = control.initialWorkAddress;
    const u32 dwords[] = {1, 2};
    callbacks_.Prolog(queue);
    callbacks_.WriteRegisters(queue, 0x00000002'00000001, GeneralRegisterPair);
    callbacks_.WriteDwords(queue, 2, address, dwords);
    callbacks_.WriteQword(queue, address + 8, 0x00000004'00000003);
    callbacks_.WriteQword2(queue, address + 16, 0x00000006'00000005);
    callbacks_.WriteQword(queue, address + 32, 7);
    callbacks_.CopyMemory(queue, address + 24, address + 32);
    callbacks_.Epilog(queue);
}

}  // namespace

SkmTranslationTable* CreateTranslationTable(const SkmDeviceBinding& device,
                                            const SkmQueueCallbacks& callbacks) {
    return new TranslationTable(device, callbacks);
}

void DestroyTranslationTable(SkmTranslationTable* table) {
    delete static_cast<TranslationTable*>(table);
}

}  // namespace layout
