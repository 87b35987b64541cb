#include "entry/ddi_tables.h"

#include <algorithm>

#include "core/adapter.h"
#include "entry/slots.h"

namespace BRIVO {

namespace {

// The runtime's numbers for the tables.
enum TableType : u32 {
    DeviceCore = ddi::DeviceCoreTableType,
    CommandListTable = 1,
    Queue = 2,
    Presentation = 3,
    ExtendedFeatures = 8,
    PassExperiment = 9,
    RenderPasses = 20,

    // Of the video module
    VideoDevice = 4,
    VideoDecodeQueue = 11,  // followed by the other tables for decoding, processing and protected content
    ProtectedStreaming = 17,
    VideoEncodeList = 21,
    VideoEncodeQueue = 22,
};

// The number of slots of the versioned tables, from this build of an interface on. The newest comes first.
struct TableSizes {
    u32 interface;
    u32 build;
    std::size_t deviceCore;
    std::size_t commandList;
};
constexpr TableSizes Sizes[] = {
    {ddi::Interface80, 92, 122, 70}, {ddi::Interface80, 8, 122, 69}, {ddi::Interface80, 0, 122, 68},
    {ddi::Interface70, 0, 121, 68},  {ddi::Interface60, 0, 115, 67}, {ddi::Interface50, 0, 114, 65},
    {ddi::Interface40, 0, 96, 58},   {ddi::Interface30, 0, 92, 58},  {ddi::Interface20, 0, 92, 55},
    {ddi::Interface10, 0, 92, 51},   {ddi::Interface2, 0, 89, 51},
};
static_assert(Sizes[0].deviceCore == std::tuple_size_v<DeviceCoreTable<void*>>);

// Treats newer interfaces like the newest known one.
constexpr ddi::DdiVersion Known(ddi::DdiVersion version) {
    const u64 interface = std::min(version.Interface(), Sizes[0].interface);
    return {interface << 32 | (version.word & 0xFFFFFFFF)};
}

const TableSizes* SizesOf(ddi::DdiVersion known) {
    const TableSizes* sizes = std::find_if(std::begin(Sizes), std::end(Sizes), [&](const TableSizes& row) {
        return row.interface == known.Interface() && row.build <= known.Build();
    });
    return sizes == std::end(Sizes) ? nullptr : sizes;
}

void* FormFor(ddi::DdiVersion known, EntryPoint newest, std::span<const OlderForm> older) {
    const auto form = std::find_if(older.begin(), older.end(),
                                   [&](const OlderForm& row) { return row.last.Covers(known); });
    return form == older.end() ? newest.function : form->entry.function;
}

void RequireSize(std::size_t size, std::size_t slots, SourcePlace place = SourcePlace::Here()) {
    if (size != slots * sizeof(void*)) throw Exception(E_INVALIDARG, place);
}

void FillCommandListTable(ddi::DdiVersion known, bool forBundles, std::span<void*> table) {
    for (std::size_t i = 0; i < table.size(); ++i) {
        const CommandListSlot& slot = CommandListSlots[i];
        table[i] =
            forBundles ? slot.newest.bundle.function : FormFor(known, slot.newest.direct, slot.older.forms);
    }
}

void FillFixedTable(std::span<const Slot> slots, void** table, std::size_t size) {
    RequireSize(size, slots.size());
    std::transform(slots.begin(), slots.end(), table, [](const Slot& slot) { return slot.newest.function; });
}

void FillVersionedTable(Adapter& adapter, u32 type, void** table, std::size_t size, u32 kind,
                        u64 runtimeTable) {
    const ddi::DdiVersion known = Known(adapter.version);
    const TableSizes& sizes = *Require(SizesOf(known));
    if (type == DeviceCore) {
        RequireSize(size, sizes.deviceCore);
        FillDeviceCoreTable(known, table);
        return;
    }
    if (kind >= std::size(adapter.runtimeListTables)) throw Exception(E_INVALIDARG);
    RequireSize(size, sizes.commandList);
    FillCommandListTable(known, kind == 1, {table, sizes.commandList});
    adapter.runtimeListTables[kind] = runtimeTable;
}

void FillDeviceDdiTable(Adapter& adapter, u32 type, void** table, std::size_t size, u32 kind,
                        u64 runtimeTable) {
    constexpr std::size_t ShortDeviceOptionTable = 3;
    switch (type) {
        case DeviceCore:
        case CommandListTable:
            return FillVersionedTable(adapter, type, table, size, kind, runtimeTable);
        case Queue:
            return FillFixedTable(QueueSlots, table, size);
        case Presentation:
            return FillFixedTable(PresentationSlots, table, size);
        case ExtendedFeatures: {
            const bool isShort = size == ShortDeviceOptionTable * sizeof(void*);
            return FillFixedTable(
                isShort ? ExtendedFeatureSlots.first(ShortDeviceOptionTable) : ExtendedFeatureSlots, table,
                size);
        }
        case PassExperiment:
            return FillFixedTable(PassExperimentSlots, table, size);
        case RenderPasses:
            return FillFixedTable(RenderPassSlots, table, size);
        default:
            throw Exception(E_INVALIDARG);
    }
}

bool IsVideoTable(u32 type) {
    return type == VideoDevice || (type >= VideoDecodeQueue && type <= ProtectedStreaming) ||
           type == VideoEncodeList || type == VideoEncodeQueue;
}

}  // namespace

std::size_t DeviceCoreTableSize(ddi::DdiVersion version) {
    constexpr std::size_t SlotsOfUnknownInterface = 92;
    const TableSizes* sizes = SizesOf(Known(version));
    return (sizes == nullptr ? SlotsOfUnknownInterface : sizes->deviceCore) * sizeof(void*);
}

void FillDeviceCoreTable(ddi::DdiVersion version, void** table) {
    const ddi::DdiVersion known = Known(version);
    const bool hasCachedBlobs = known.HasCachedBlobs();
    std::size_t count = DeviceCoreTableSize(known) / sizeof(void*);
    if (hasCachedBlobs) count -= CachedBlobSlots.size();
    for (std::size_t i = 0; i < count; ++i) {
        if (hasCachedBlobs && i == FirstCachedBlobSlot) {
            for (const Slot& slot : CachedBlobSlots) *table++ = slot.newest.function;
        }
        *table++ = FormFor(known, DeviceCoreSlots[i].newest, DeviceCoreSlots[i].older.forms);
    }
}

void FillDirectListTable(ddi::DdiVersion version, std::span<void*> table) {
    FillCommandListTable(Known(version), false, table);
}

HRESULT FillDdiTable(HandleRecord* handle, u32 type, void* table, std::size_t size, u32 commandListKind,
                     u64 runtimeTable) {
    return Guard([&] {
        Adapter& adapter = ObjectFromHandle<Adapter>(handle);
        Require(table);
        if (IsVideoTable(type) && adapter.version.load().HasVideoDevice()) {
            if (adapter.switches.videoOff) return;
            adapter.video.LoadVideoModule(adapter, handle, DeviceCoreTableSize(adapter.version));
            auto* fill = adapter.video.entries.FillDdiTable;
            if (fill == nullptr || fill(handle, type, table, size, commandListKind, runtimeTable) == S_OK)
                return;
        }
        FillDeviceDdiTable(adapter, type, static_cast<void**>(table), size, commandListKind, runtimeTable);
    });
}

HRESULT GetOptionalDdiTables(HandleRecord* adapter, u32* count, void*) {
    return Guard([&] {
        Require(adapter);
        *Require(count) = 0;
    });
}

}  // namespace BRIVO
