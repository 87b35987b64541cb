#include "ddi/residency.h"

#include "cmdlist/query/query_heap.h"
#include "ddi/debug_allocations.h"
#include "ddi/descriptors.h"
#include "sim/command_list.h"
#include "sim/query_heap.h"
#include "sim/slots.h"
#include "tests/resources/fixture.h"

namespace BRIVO {
namespace {

using ddi::HandleType;
using siblings::SkmResidencyNotification;

class ResidencyTest : public ResourceTest {
  protected:
    ResidencyTest() {
        for (int i = 0; i < 17; ++i) {
            resources.push_back(std::make_unique<sim::Resource>(*device, DescribeBuffer(4096)));
            objects.push_back({resources.back()->Handle(), HandleType::Resource});
        }
        layouts.records = true;
        runtime.ClearLog();
    }
    void SlowDownPaging(bool isSlow = true) {
        std::lock_guard lock(runtime.kernel.mutex);
        runtime.kernel.isPagingSlow = isSlow;
    }
    u32 Count() const { return static_cast<u32>(objects.size()); }
    HRESULT MakeResident() {
        ddi::MakeObjectsResident request{1, &pagingQueue, Count(), objects.data(), 0, &fenceValue, 0};
        const HRESULT result = device->Call(slot::MakeResident, &request);
        waitMask = request.waitMask;
        return result;
    }
    HRESULT Evict() {
        const ddi::EvictObjects request{Count(), objects.data(), 0};
        return device->Call(slot::Evict, &request);
    }
    // The kinds and counts of the notifications that the layout module got.
    std::vector<std::pair<u32, u32>> TakeNotifications() {
        std::vector<std::pair<u32, u32>> found;
        for (const auto& notification : std::exchange(layouts.log.notifications, {}))
            found.emplace_back(notification.kind, notification.count);
        return found;
    }

    std::vector<std::unique_ptr<sim::Resource>> resources;
    std::vector<ddi::TypedHandle> objects;
    const u64 pagingQueue = sim::Runtime::PagingQueueHandle;
    u64 fenceValue = 99;
    u32 waitMask = 0;
};

TEST_F(ResidencyTest, ObjectsAreEvictedAndMadeResidentInBatches) {
    EXPECT_EQ(Evict(), S_OK);
    EXPECT_EQ(runtime.CallCount("Evict"), 2u);
    EXPECT_EQ(layouts.log.flushes, 2u);
    using N = SkmResidencyNotification;
    EXPECT_THAT(TakeNotifications(),
                testing::ElementsAre(testing::Pair(N::WillEvict, 17), testing::Pair(N::Evicting, 16),
                                     testing::Pair(N::Evicting, 1)));
    EXPECT_EQ(MakeResident(), S_OK);
    EXPECT_EQ(fenceValue, 0u);
    EXPECT_EQ(waitMask, 0u);
    const auto calls = runtime.ArgumentsOf<ddi::MakeResidentArguments>("MakeResident");
    ASSERT_EQ(calls.size(), 2u);
    EXPECT_EQ(calls[0].count, 16u);
    EXPECT_EQ(calls[1].count, 1u);
    EXPECT_THAT(TakeNotifications(), testing::ElementsAre(testing::Pair(N::WillMakeResident, 17),
                                                          testing::Pair(N::MakingResident, 16),
                                                          testing::Pair(N::MakingResident, 1)));
    Reach(resources[16]->GpuAddress()) = 1;
}

// The runtime also passes resources with the type of query heaps.
TEST_F(ResidencyTest, QueryHeapsAndResourcesAreToldApart) {
    const sim::QueryHeap queries(*device, {ddi::QueryHeapType::Timestamp, 16});
    objects = {{queries.Handle(), HandleType::QueryHeap},
               {resources[0]->Handle(), HandleType::QueryHeap},
               {resources[1]->Handle(), HandleType::Resource}};
    static std::vector<u32> asked;
    device->coreLayerCallbacks.MakeResident = [](u64, u64, ddi::MakeResidentArguments* arguments) {
        asked.assign(arguments->allocations, arguments->allocations + arguments->count);
        return S_OK;
    };
    EXPECT_EQ(MakeResident(), S_OK);
    const u32 ofQueries = ObjectFromHandle<const QueryHeap>(queries.Handle()).Storage().allocation;
    EXPECT_THAT(asked, testing::ElementsAre(ofQueries, DriverObject(*resources[0]).Allocation(),
                                            DriverObject(*resources[1]).Allocation()));
}

TEST_F(ResidencyTest, TheCallerWaitsForTheLastPendingBatch) {
    Evict();
    SlowDownPaging();
    EXPECT_EQ(MakeResident(), E_PENDING);
    EXPECT_EQ(waitMask, 1u);
    const auto calls = runtime.ArgumentsOf<ddi::MakeResidentArguments>("MakeResident");
    EXPECT_EQ(fenceValue, calls.back().pagingFenceValue);

    // The second batch is resident at once; the first is not.
    runtime.ClearLog();
    Evict();
    runtime.Fail("MakeResident", 2, S_OK);
    EXPECT_EQ(MakeResident(), E_PENDING);
    EXPECT_EQ(fenceValue,
              runtime.ArgumentsOf<ddi::MakeResidentArguments>("MakeResident")[0].pagingFenceValue);
    SlowDownPaging(false);
}

TEST_F(ResidencyTest, OfferedObjectsAreReclaimedWithAResultForEach) {
    const sim::Resource placed(*device, DescribeBuffer(4096), *resources[0], 0);
    objects.insert(objects.begin() + 1, {placed.Handle(), HandleType::Resource});
    const ddi::OfferObjects offer{Count(), objects.data(), 1};
    EXPECT_EQ(device->Call(slot::OfferResources, &offer), S_OK);
    EXPECT_EQ(runtime.CallCount("Offer"), 2u);

    std::vector<u32> results(objects.size(), 7);
    ddi::ReclaimObjects reclaim{1, &pagingQueue, Count(), objects.data(), results.data(), &fenceValue, 0};
    SlowDownPaging();
    EXPECT_EQ(device->Call(slot::ReclaimResources, &reclaim), S_OK);
    SlowDownPaging(false);
    EXPECT_EQ(reclaim.waitMask, 1u);
    EXPECT_NE(fenceValue, 0u);
    std::vector<u32> expected(objects.size(), 0);
    expected[1] = 7;  // the placed buffer has no memory of its own
    EXPECT_EQ(results, expected);
    EXPECT_THAT(TakeNotifications(), testing::IsEmpty());
}

TEST_F(ResidencyTest, TheFirstObjectDecidesWhichModuleIsCalled) {
    sim::Video().Reset();
    objects.insert(objects.begin(), {resources[0]->Handle(), 30});
    EXPECT_EQ(MakeResident(), S_OK);
    EXPECT_EQ(runtime.CallCount("MakeResident"), 0u);
    EXPECT_THAT(sim::Video().TakeCalls(), testing::ElementsAre(slot::MakeResident.number));

    std::swap(objects.front(), objects.back());
    EXPECT_EQ(MakeResident(), E_INVALIDARG);
    EXPECT_EQ(runtime.CallCount("MakeResident"), 1u) << "only for the batch before the wrong object";

    sim::PrivateMemory empty;
    *empty.Handle() = {};
    objects = {{empty.Handle(), HandleType::Heap}};
    EXPECT_EQ(MakeResident(), E_INVALIDARG);
    objects.clear();
    EXPECT_EQ(MakeResident(), S_OK);
}

TEST_F(ResidencyTest, LockingMakesAHeapResident) {
    const sim::Resource buffer(*device, DescribeBuffer(4096), sim::UploadMemory);
    objects = {{buffer.Heap(), HandleType::Heap}};
    Evict();
    SlowDownPaging();
    EXPECT_NE(buffer.Map(), nullptr);
    SlowDownPaging(false);
    EXPECT_EQ(runtime.CallCount("UpdateAllocationProperty"), 1u);
    EXPECT_EQ(runtime.CallCount("WaitFromCpu"), 1u);

    // Memory that the processor cannot access is not moved.
    objects = {{resources[0]->Heap(), HandleType::Heap}};
    Evict();
    void* address = nullptr;
    EXPECT_EQ(device->Call(slot::MapHeap, resources[0]->Heap(), &address), E_FAIL);
    EXPECT_EQ(runtime.CallCount("UpdateAllocationProperty"), 1u);
}

TEST_F(ResidencyTest, DebuggingToolsCountAndRead) {
    struct Counts {
        u32 ranges, allocations;
        bool operator==(const Counts&) const = default;
    };
    ddi::DebugAddressRange ranges[2]{};
    ddi::DebugAllocation allocations[2]{};
    const auto ask = [&](ddi::TypedHandle object, Counts counts, bool reads) {
        device->Call(slot::GetDebugAllocationInfo, object, &counts.ranges, reads ? ranges : nullptr,
                     &counts.allocations, reads ? allocations : nullptr);
        return counts;
    };
    const sim::Resource& buffer = *resources[0];
    const sim::Resource placed(*device, DescribeBuffer(4096), buffer, 4096);
    EXPECT_EQ(ask({buffer.Heap(), HandleType::Heap}, {0, 0}, false), (Counts{1, 1}));
    // Resources may also come with the type of query heaps.
    EXPECT_EQ(ask({placed.Handle(), HandleType::QueryHeap}, {0, 0}, false), (Counts{1, 0}));
    EXPECT_EQ(ask({placed.Handle(), HandleType::QueryHeap}, {0, 0}, true), (Counts{0, 0}));
    EXPECT_EQ(ask({placed.Handle(), 26}, {5, 6}, false), (Counts{5, 6}));

    EXPECT_EQ(ask({placed.Handle(), HandleType::Resource}, {2, 2}, true), (Counts{1, 1}));
    EXPECT_EQ(ranges[0].start, placed.GpuAddress());
    EXPECT_EQ(ranges[0].end, placed.GpuAddress() + 4096);
    EXPECT_EQ(allocations[0].allocation, DriverObject(buffer).Allocation());
    EXPECT_EQ(allocations[0].offset, 4096u);

    device->Call(slot::GetDebugAllocationInfo, ddi::TypedHandle{buffer.Heap(), HandleType::Heap}, nullptr,
                 ranges, nullptr, allocations);
    EXPECT_THAT(Errors(), testing::ElementsAre(E_INVALIDARG));
}

TEST_F(ResidencyTest, DebuggingToolsFindWhatTheDriverMadeForItself) {
    const sim::CommandAllocator allocator(*device);
    const sim::CommandPool pool(*device, allocator);
    const sim::CommandQueue queue(*device);
    const sim::CommandList list(*device, pool);
    const ddi::DescriptorHeapDescription samplers{ddi::DescriptorHeapType::Samplers, 16,
                                                  ddi::DescriptorHeapDescription::GpuVisible};
    const sim::PrivateMemory heap;
    ASSERT_EQ(device->Call(slot::CreateDescriptorHeap, &samplers, heap.Handle()), S_OK);
    const ddi::TypedHandle owners[] = {{queue.Handle(), HandleType::CommandQueue},
                                       {allocator.Handle(), HandleType::CommandAllocator},
                                       {heap.Handle(), HandleType::DescriptorHeap}};
    for (const ddi::TypedHandle& owner : owners) {
        SCOPED_TRACE(owner.type);
        ddi::DebugAddressRange ranges[16];
        u32 rangeCount = std::size(ranges), allocationCount = 0;
        device->Call(slot::GetDebugAllocationInfo, owner, &rangeCount, ranges, &allocationCount, nullptr);
        EXPECT_GT(rangeCount, 0u);
        for (const ddi::DebugAddressRange& range : std::span(ranges, rangeCount)) {
            std::lock_guard lock(runtime.kernel.mutex);
            EXPECT_TRUE(runtime.kernel.addresses.Find(range.start));
            EXPECT_TRUE(runtime.kernel.addresses.Find(range.end - 1));
        }
    }
    device->Call(slot::DestroyDescriptorHeap, heap.Handle());
}

}  // namespace
}  // namespace BRIVO
