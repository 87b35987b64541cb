#include "ddi/descriptors.h"
#include "sim/command_list.h"
#include "sim/query_heap.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/entry/device_test.h"

namespace sim {
namespace {

using ddi::HandleType;
using testing::ElementsAre;

class DebugAllocations : public DeviceTest, public testing::WithParamInterface<bool> {
  protected:
    DebugAllocations() : DeviceTest(GetParam() ? FrontEnd().ShareAddresses() : FrontEnd()) {}

    struct Memory {
        std::vector<ddi::DebugAddressRange> ranges;
        std::vector<ddi::DebugAllocation> allocations;
    };
    // Queries an object's memory as a tool does: first the counts, then the entries.
    Memory MemoryOf(ddi::TypedHandle object) {
        u32 ranges = 0, allocations = 0;
        device->Call(slot::GetDebugAllocationInfo, object, &ranges, nullptr, &allocations, nullptr);
        Memory memory{std::vector<ddi::DebugAddressRange>(ranges),
                      std::vector<ddi::DebugAllocation>(allocations)};
        device->Call(slot::GetDebugAllocationInfo, object, &ranges, memory.ranges.data(), &allocations,
                     memory.allocations.data());
        EXPECT_EQ(ranges, memory.ranges.size());
        EXPECT_EQ(allocations, memory.allocations.size());
        return memory;
    }

    // Expects that the kernel-mode driver has mapped the reported allocation at both ends of each range.
    void ExpectMapped(const Memory& memory) {
        ASSERT_EQ(memory.ranges.size(), memory.allocations.size());
        const std::lock_guard lock(runtime.kernel.mutex);
        for (std::size_t i = 0; i < memory.ranges.size(); ++i) {
            const auto [kind, start, end] = memory.ranges[i];
            EXPECT_EQ(end - start, memory.allocations[i].size);
            for (const u64 address : {start, end - 1}) {
                const auto found = runtime.kernel.addresses.Find(address);
                ASSERT_TRUE(found) << std::hex << address;
                EXPECT_EQ(found->allocation, memory.allocations[i].allocation);
            }
        }
    }
};

TEST_P(DebugAllocations, AreThoseOfTheKernelModeDriver) {
    const CommandQueue queue(*device);
    const CommandAllocator allocator(*device);
    const CommandPool pool(*device, allocator);
    EXPECT_THAT(MemoryOf({allocator.Handle(), HandleType::CommandAllocator}).ranges, testing::IsEmpty());
    const CommandList list(*device, pool);
    const Resource buffer(*device, DescribeBuffer(0x20000));
    const QueryHeap queries(*device, {ddi::QueryHeapType::Timestamp, 16});
    const ddi::TypedHandle owners[] = {
        {queue.Handle(), HandleType::CommandQueue},    {allocator.Handle(), HandleType::CommandAllocator},
        {allocator.Handle(), HandleType::CommandPool}, {buffer.Heap(), HandleType::Heap},
        {queries.Handle(), HandleType::QueryHeap},     {buffer.Handle(), HandleType::Resource}};
    for (const ddi::TypedHandle& owner : owners) {
        SCOPED_TRACE(owner.type);
        const Memory memory = MemoryOf(owner);
        EXPECT_FALSE(memory.ranges.empty());
        ExpectMapped(memory);
    }
}

TEST_P(DebugAllocations, OfDescriptorHeapsAreThoseThatTheGpuReads) {
    for (u32 type = 0; type < ddi::DescriptorHeapType::Count; ++type) {
        SCOPED_TRACE(type);
        const bool isForGpu = type <= ddi::DescriptorHeapType::Samplers;
        const ddi::DescriptorHeapDescription description{
            type, 16, isForGpu ? ddi::DescriptorHeapDescription::GpuVisible : 0};
        const PrivateMemory heap;
        ASSERT_EQ(device->Call(slot::CreateDescriptorHeap, &description, heap.Handle()), S_OK);
        const Memory memory = MemoryOf({heap.Handle(), HandleType::DescriptorHeap});
        EXPECT_EQ(memory.ranges.size(), isForGpu ? 1u : 0u);
        ExpectMapped(memory);
        device->Call(slot::DestroyDescriptorHeap, heap.Handle());
    }
}

TEST_P(DebugAllocations, FillNoMoreThanThereIsRoomFor) {
    const CommandAllocator allocator(*device);
    const CommandPool pool(*device, allocator);
    const CommandList first(*device, pool), second(*device, pool);
    const ddi::TypedHandle owner{allocator.Handle(), HandleType::CommandAllocator};
    ASSERT_GT(MemoryOf(owner).ranges.size(), 1u);
    ddi::DebugAddressRange ranges[2]{};
    u32 rangeCount = 1, allocationCount = 5;
    device->Call(slot::GetDebugAllocationInfo, owner, &rangeCount, ranges, &allocationCount, nullptr);
    EXPECT_EQ(rangeCount, 1u);
    EXPECT_EQ(allocationCount, 0u);
    EXPECT_EQ(ranges[0].start, MemoryOf(owner).ranges[0].start);
    EXPECT_EQ(ranges[1].end, 0u);
}

TEST_P(DebugAllocations, NeedAHandleEvenForObjectsWithoutMemory) {
    BRIVO::HandleRecord empty{};
    for (const u32 type : {HandleType::CommandList, HandleType::Fence}) {
        u32 ranges = 5, allocations = 6;
        device->Call(slot::GetDebugAllocationInfo, {&empty, type}, &ranges, nullptr, &allocations, nullptr);
        EXPECT_EQ(ranges + allocations, 0u);
        device->Call(slot::GetDebugAllocationInfo, {nullptr, type}, &ranges, nullptr, &allocations, nullptr);
        EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
        EXPECT_THAT(Video().TakeCalls(), ElementsAre(slot::GetDebugAllocationInfo.number));
    }
}

INSTANTIATE_TEST_SUITE_P(SharedAddresses, DebugAllocations, testing::Bool());

}  // namespace
}  // namespace sim
