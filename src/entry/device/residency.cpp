#include "entry/device/residency.h"

#include <algorithm>
#include <span>

#include "base/table.h"
#include "cmdlist/query/query_heap.h"
#include "descriptors/descriptor_heap.h"
#include "resources/heap.h"

namespace BRIVO {

namespace {

using ddi::HandleType;
using siblings::SkmResidencyNotification;
using siblings::SkmResourceInfo;
using Objects = std::span<const ddi::TypedHandle>;

constexpr u32 VideoObjects[] = {30, 32, 39, 47, 48, 49};

struct Memory {
    u32 allocation;  // 0: the object has none of its own
    SkmResourceInfo* layout;
};

Memory ResolveResidencyEntry(const ddi::TypedHandle& object) {
    switch (object.type) {
        case HandleType::DescriptorHeap: {
            const auto& heap = ObjectFromHandle<DescriptorHeap>(object.handle);
            return heap.IsGpuVisible() ? Memory{heap.Storage().allocation, heap.Storage().layout} : Memory{};
        }
        case HandleType::Heap: {
            const auto& heap = ObjectFromHandle<Heap>(object.handle);
            return {heap.Allocation(), heap.Layout()};
        }
        case HandleType::QueryHeap:
            if (const QueryHeap* heap = QueryHeapOrNull(object.handle))
                return {heap->Storage().allocation, heap->Storage().layout};
            [[fallthrough]];
        case HandleType::Resource: {
            const auto& resource = ObjectFromHandle<Resource>(object.handle);
            return {resource.Allocation(), &resource.Layout()};
        }
        default:
            throw Exception(E_INVALIDARG);
    }
}

// The objects for one call to the runtime.
struct Batch {
    static constexpr u32 Max = 16;
    u32 count = 0;
    u32 allocations[Max];
    SkmResourceInfo* layouts[Max];
    u32 positions[Max];  // in the caller's list
};

template <class Send>
void ForEachBatch(Objects objects, Send&& send) {
    Batch batch;
    for (u32 i = 0; i < objects.size(); ++i) {
        const Memory memory = ResolveResidencyEntry(objects[i]);
        if (memory.allocation != 0) {
            batch.allocations[batch.count] = memory.allocation;
            batch.layouts[batch.count] = memory.layout;
            batch.positions[batch.count++] = i;
        }
        const bool isLast = i + 1 == objects.size();
        if (batch.count == Batch::Max || (isLast && batch.count != 0)) {
            send(std::as_const(batch));
            batch.count = 0;
        }
    }
}

void Notify(const Device& device, u32 kind, std::size_t count, SkmResourceInfo* const* layouts,
            u64 pagingQueue) {
    const SkmResidencyNotification notification{
        .kind = kind, .count = static_cast<u32>(count), .layouts = layouts, .pagingQueue = pagingQueue};
    siblings::SkmClient& client = device.memory.Layouts();
    CallOutside([&] { client.operations->NotifyResidency(&client, &notification); });
}

// Keeps the highest fence value of all batches, so that the caller waits only once.
template <class Request>
class Paging {
  public:
    explicit Paging(Request& request) : request_(request) { *Require(request.pagingFenceValue) = 0; }

    void Add(HRESULT result, u64 fenceValue) {
        if (result != E_PENDING) return ThrowIfFailed(result);
        result_ = E_PENDING;
        *request_.pagingFenceValue = std::max(*request_.pagingFenceValue, fenceValue);
        request_.waitMask = 1;
    }
    HRESULT Result() const { return result_; }

  private:
    Request& request_;
    HRESULT result_ = S_OK;
};

}  // namespace

HRESULT MakeResident(Device& device, VideoSlot video, ddi::MakeObjectsResident* request) {
    const Objects objects{Require(request)->objects, request->count};
    if (objects.empty()) return S_OK;
    if (base::Contains(VideoObjects, objects[0].type)) return video.Ask<HRESULT>(request);

    const u64 pagingQueue = *Require(request->pagingQueues);
    Paging paging(*request);
    Notify(device, SkmResidencyNotification::WillMakeResident, objects.size(), nullptr, pagingQueue);
    ForEachBatch(objects, [&](const Batch& batch) {
        Notify(device, SkmResidencyNotification::MakingResident, batch.count, batch.layouts, pagingQueue);
        ddi::MakeResidentArguments arguments{
            .count = batch.count, .allocations = batch.allocations, .flags = request->flags};
        const HRESULT result = device.coreLayer->MakeResident(device.runtimeHandle, pagingQueue, &arguments);
        paging.Add(result, arguments.pagingFenceValue);
    });
    return paging.Result();
}

HRESULT Evict(Device& device, const ddi::EvictObjects* request) {
    const Objects objects{Require(request)->objects, request->count};
    if (objects.empty()) return S_OK;
    HRESULT result = S_OK;
    Notify(device, SkmResidencyNotification::WillEvict, objects.size(), nullptr, 0);
    ForEachBatch(objects, [&](const Batch& batch) {
        siblings::SkmTranslationTable* table = device.translationTable.Get();
        if (table != nullptr) CallOutside([&] { table->operations->Flush(table, 0, 0); });
        Notify(device, SkmResidencyNotification::Evicting, batch.count, batch.layouts, 0);
        ddi::EvictArguments arguments{
            .count = batch.count, .allocations = batch.allocations, .flags = request->flags};
        result = device.coreLayer->Evict(device.runtimeHandle, &arguments);
        ThrowUnlessStarted(result);
    });
    return result;
}

HRESULT OfferResources(Device& device, const ddi::OfferObjects* request) {
    HRESULT result = S_OK;
    ForEachBatch({Require(request)->objects, request->count}, [&](const Batch& batch) {
        const ddi::OfferArguments arguments{
            .count = batch.count, .allocations = batch.allocations, .priority = request->priority};
        result = device.coreLayer->Offer(device.runtimeHandle, &arguments);
        ThrowUnlessStarted(result);
    });
    return result;
}

void ReclaimResources(Device& device, ddi::ReclaimObjects* request) {
    const Objects objects{Require(request)->objects, request->count};
    if (objects.empty()) return;
    const u64 pagingQueue = *Require(request->pagingQueues);
    Paging paging(*request);
    ForEachBatch(objects, [&](const Batch& batch) {
        u32 results[Batch::Max] = {};
        ddi::ReclaimArguments arguments{
            .count = batch.count, .allocations = batch.allocations, .results = results};
        const HRESULT result = device.coreLayer->Reclaim(device.runtimeHandle, pagingQueue, &arguments);
        paging.Add(result, arguments.pagingFenceValue);
        if (request->results == nullptr) return;
        for (u32 i = 0; i < batch.count; ++i) request->results[batch.positions[i]] = results[i];
    });
}

}  // namespace BRIVO
