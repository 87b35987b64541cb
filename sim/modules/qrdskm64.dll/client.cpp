#include "client.h"

#include <algorithm>
#include <cstring>

#include "control.h"
#include "formats.h"
#include "records.h"
#include "siblings/skm_allocation.h"
#include "surface.h"
#include "tile_mappings.h"
#include "translation_table.h"

namespace layout {

namespace {

using namespace siblings;

Client& Of(SkmClient* client) {
    return *static_cast<Client*>(client);
}

// The cache control of a usage is twice its index in this list. It has 7 bits, of which the caller sets the
// lowest.
constexpr u32 Usages[] = {0,  1,  6,  28, 29, 31, 32, 35, 36, 37, 38, 40,  41, 42, 43,
                          44, 45, 46, 47, 48, 49, 50, 51, 52, 54, 55, 56,  62, 65, 66,
                          67, 68, 69, 71, 72, 73, 74, 75, 78, 79, 81, 242, 243};

const u32* GetUsageMemoryObjectControl(SkmClient*, u32* out, const SkmResourceInfo*, u32 usage) {
    const auto found = std::find(std::begin(Usages), std::end(Usages), usage);
    *out = found == std::end(Usages) ? 0 : 2 * static_cast<u32>(found - std::begin(Usages));
    return out;
}

constexpr SkmCachePolicyOperations CachePolicyOperations{
    .GetIndex = [](const SkmCachePolicy*, u32, u32 usage) { return usage; }};
constexpr SkmCachePolicy CachePolicy{&CachePolicyOperations};

SkmResourceInfo* CreateLayout(SkmClient* client, const SkmLayoutDescription* description) {
    Record([&](auto& log) { log.descriptions.push_back(*description); });
    return IsMadeToFail() ? nullptr : CreateRecord(client, &Of(client).Context(), *description);
}

SkmResourceInfo* OpenLayout(SkmClient* client, const void* privateData, void*) {
    return IsMadeToFail() ? nullptr : OpenRecord(client, &Of(client).Context(), privateData);
}

SkmTranslationTable* CreateTable(SkmClient* client, const SkmQueueCallbacks* callbacks, u32) {
    const SkmDeviceBinding* device = Of(client).BindingOfThread();
    if (device == nullptr || !control.switches.translationTable || IsMadeToFail()) return nullptr;
    return CreateTranslationTable(*device, *callbacks);
}

HRESULT MapGpuAddress(SkmClient* client, SkmMapRequest* request, u32 count, SkmResourceInfo* const* layouts) {
    Record([&](auto& log) { log.mappings.push_back(*request); });
    const SkmDeviceBinding* device = Of(client).BindingOfQueue(request->pagingQueue);
    if (device == nullptr) return E_INVALIDARG;
    if (IsMadeToFail()) return E_OUTOFMEMORY;
    ddi::MapGpuAddressArguments arguments{.pagingQueue = request->pagingQueue,
                                          .base = request->base,
                                          .minimum = request->minimum,
                                          .maximum = request->maximum,
                                          .allocation = request->allocation,
                                          .offsetInPages = request->offsetInPages,
                                          .sizeInPages = request->sizeInPages,
                                          .protection = request->protection,
                                          .driverProtection = request->driverProtection};
    const HRESULT result = device->MapGpuAddress(device->runtimeDevice, &arguments);
    if (Failed(result) && result != E_PENDING) return result;
    request->addresses[0] = arguments.address;
    if (count > 1) request->addresses[1] = arguments.address + GetAllocationSize(*layouts[0]);
    request->pagingFenceValue = arguments.pagingFenceValue;
    return result;
}

// Unmaps nothing: the pages are unmapped when their allocation is freed.
HRESULT UnmapGpuAddress(SkmClient*, const SkmUnmapRequest* request, u32, SkmResourceInfo* const*) {
    Record([&](auto& log) { log.unmappings.push_back(*request); });
    return IsMadeToFail() ? E_FAIL : S_OK;
}

bool BindEscape(SkmClient*, u64, u64, decltype(ddi::KernelCallbacks::Escape) escape, u64, bool, bool, bool,
                u64, u64) {
    return escape != nullptr && !IsMadeToFail();
}

bool MapReserved(SkmClient*, u64, void* device, SkmTileRequest*, SkmBatchContext* context,
                 SkmResourceInfo* layout, SkmMappingCallback* callback, u64) {
    if (IsMadeToFail()) return false;
    LayoutBeingReserved = layout;
    const HRESULT result = ReserveRange({device, context, callback}, layout);
    LayoutBeingReserved = nullptr;
    return !Failed(result);
}

bool UnmapReserved(SkmClient*, u64, void* device, SkmTileRequest*, SkmBatchContext* context,
                   SkmResourceInfo* layout, SkmMappingCallback* callback, u64) {
    return !Failed(ReleaseRange({device, context, callback}, layout));
}

HRESULT UpdateTileMappings(SkmClient*, u64, void* device, const SkmTileRequest* request, u32,
                           SkmBatchContext* context, const void* queueCallbacks, SkmMappingCallback* callback,
                           const void*, u64, u64) {
    if (IsMadeToFail()) return E_OUTOFMEMORY;
    const MappingTarget target{device, context, callback,
                               static_cast<const SkmQueueCallbacks*>(queueCallbacks)};
    return request->source != nullptr ? CopyTiles(target, *request) : UpdateTiles(target, *request);
}

void NotifyResidency(SkmClient*, const SkmResidencyNotification* notification) {
    Record([&](auto& log) { log.notifications.push_back(*notification); });
}

// Writes a word for each address bit: the axis that the bit comes from, counted from 1, and from bit 8 on its
// number among the bits of that axis.
template <u32 Words>
void DescribeSwizzle(SkmClient*, const u32 masks[4], u32, void* output) {
    u32 words[Words] = {};
    u32 axisBits[4] = {};
    for (u32 bit = 0; bit < 16; ++bit) {
        for (u32 axis = 0; axis < 4; ++axis) {
            if (base::Bit(masks[axis], bit)) words[bit] = (axis + 1) | axisBits[axis]++ << 8;
        }
    }
    std::memcpy(output, words, sizeof words);
}

constexpr SkmClientOperations Operations{
    .GetAddressFeatures = [](SkmClient* client) { return &Of(client).Features(); },
    .GetUsageMemoryObjectControl = GetUsageMemoryObjectControl,
    .GetLayoutMemoryObjectControl =
        [](SkmClient* client, u32* out, const SkmResourceInfo* record) {
            return GetUsageMemoryObjectControl(client, out, record, record->usage);
        },
    .GetPlatform = [](SkmClient* client) { return &Of(client).Platform(); },
    .GetFeatures = [](SkmClient* client) { return &Of(client).Features(); },
    .IsPlanarFormat = [](SkmClient*, u32 format) { return FormatOf(format).planar; },
    .IsBlockFormat = [](SkmClient*, u32 format) { return FormatOf(format).blockWidth > 1; },
    .GetSurfaceFormat = [](SkmClient*, u32 format) { return FormatOf(format).surfaceFormat; },
    .QueryFeatureFlag = [](SkmClient*, u32, u32, const u32*) { return false; },
    .CreateLayout = CreateLayout,
    .OpenLayout = OpenLayout,
    .DestroyLayout = [](SkmClient*, SkmResourceInfo* record) { DestroyRecord(record); },
    .CreateTranslationTable = CreateTable,
    .DestroyTranslationTable = [](SkmClient*, SkmTranslationTable* table) { DestroyTranslationTable(table); },
    .MapGpuAddress = MapGpuAddress,
    .UnmapGpuAddress = UnmapGpuAddress,
    .BindDevice = [](SkmClient* client,
                     SkmBindDescription* description) { Of(client).BindDevice(*description); },
    .BindEscape = BindEscape,
    .DescribeSwizzle = DescribeSwizzle<26>,
    .DescribeSwizzle2 = DescribeSwizzle<58>,
    .MapReserved = MapReserved,
    .UnmapReserved = UnmapReserved,
    .UpdateTileMappings = UpdateTileMappings,
    .GetMappingSize = [](SkmClient*, const SkmResourceInfo* record,
                         u32 most) { return std::min<u64>(GetAllocationSize(*record), most); },
    .NotifyResidency = NotifyResidency};

}  // namespace

Client::Client(const InitializeSkmArguments& arguments)
    : SkmClient{&Operations}, context_(std::make_unique<SkmContext>()) {
    platform_.platformCode = base::Load<i32>(arguments.platform, 0);
    platform_.productFamily = base::Load<i32>(arguments.platform, 12);
    platform_.pitchFactor = 1;
    for (i32 mode = TileMode::X; mode < TileMode::Count; ++mode)
        platform_.tileModes[mode].rowUnit = TileOf(mode).width;
    std::memcpy(&features_, arguments.features, sizeof features_);
    context_->formats = &RecordFormats();
    context_->features = control.switches.contextFeatures;
    context_->cachePolicy = &CachePolicy;
    ++control.alive.clients;
}

Client::~Client() {
    --control.alive.clients;
}

void Client::BindDevice(SkmBindDescription& description) {
    const SkmDeviceBinding& device = *description.binding;
    description.addressSpace = addressSpace_.data();
    std::lock_guard lock(mutex_);
    bindings_[device.pagingQueue] = device;
    boundByThread_[std::this_thread::get_id()] = device.pagingQueue;
}

const SkmDeviceBinding* Client::BindingOfQueue(u32 pagingQueue) {
    std::lock_guard lock(mutex_);
    const auto found = bindings_.find(pagingQueue);
    return found == bindings_.end() ? nullptr : &found->second;
}

const SkmDeviceBinding* Client::BindingOfThread() {
    u32 pagingQueue;
    {
        std::lock_guard lock(mutex_);
        const auto found = boundByThread_.find(std::this_thread::get_id());
        if (found == boundByThread_.end()) return nullptr;
        pagingQueue = found->second;
    }
    return BindingOfQueue(pagingQueue);
}

}  // namespace layout
