#include <thread>

#include "gpu/commands/streamer.h"
#include "siblings/skm.h"
#include "sim/buffer.h"
#include "sim/testing.h"

namespace sim {
namespace {

using testing::ElementsAre;

// Calls the kernel-mode driver as a device would.
struct Client {
    Runtime& runtime;
    u64 device = runtime.NewHandle();

    u32 Allocate(u64 size) {
        siblings::SkmResourceInfo layout{};
        layout.mainSize = size;
        ddi::AllocationDescription description{.privateData = &layout, .privateDataSize = sizeof layout};
        ddi::AllocateArguments<ddi::AllocationDescription> arguments{.count = 1,
                                                                     .descriptions = &description};
        return Failed(runtime.kernelCallbacks.Allocate(device, &arguments)) ? 0 : description.allocation;
    }
    HRESULT Free(u32 allocation) {
        const ddi::DeallocateArguments arguments{.count = 1, .allocations = &allocation};
        return runtime.kernelCallbacks.Deallocate2(device, &arguments);
    }
    ddi::MapGpuAddressArguments Map(u32 allocation, u64 pages, u64 minimum, u64 maximum) {
        ddi::MapGpuAddressArguments arguments{.pagingQueue = runtime.kernel.runtimePagingQueue,
                                              .minimum = minimum,
                                              .maximum = maximum,
                                              .allocation = allocation,
                                              .sizeInPages = pages};
        result = runtime.kernelCallbacks.MapGpuAddress(device, &arguments);
        return arguments;
    }
    HRESULT result = S_OK;
};

TEST(RuntimeTest, MapsAllocationsInsideTheWindow) {
    Runtime runtime;
    Client client{runtime};
    const u32 first = client.Allocate(100 << 10);
    const u32 second = client.Allocate(64 << 10);
    ddi::LockArguments lock{.allocation = second};
    ASSERT_EQ(runtime.kernelCallbacks.Lock(client.device, &lock), S_OK);

    const u64 low = client.Map(first, 32, 0x100000, 0x1FFFFF).address;
    const u64 high = client.Map(second, 16, 0x100000, 0x1FFFFF).address;
    EXPECT_GE(low, 0x100000u);
    EXPECT_GE(high, low + (128 << 10));
    EXPECT_EQ(runtime.kernel.addresses.Find(high + 5)->memory, static_cast<u8*>(lock.data) + 5);
    client.Map(first, 32, 0x100000, 0x120000 - 1);
    EXPECT_EQ(client.result, E_OUTOFMEMORY) << "no room";
    client.Map(first, 33, 0x100000, 0x1FFFFF);
    EXPECT_EQ(client.result, E_INVALIDARG) << "more than the allocation has";
    EXPECT_EQ(runtime.TakeProblems().size(), 1u);

    EXPECT_EQ(runtime.Alive(), "2 allocations");
    client.Free(first);
    client.Free(second);
    EXPECT_FALSE(runtime.kernel.addresses.Find(low));
    ExpectClean(runtime);
}

TEST(RuntimeTest, ContextsKeepTheirOrderAcrossFences) {
    Runtime runtime;
    const u64 device = runtime.NewHandle();
    const ddi::KernelCallbacks& kernel = runtime.kernelCallbacks;
    ddi::CreateContextArguments contexts[2]{};
    ddi::CreateFenceArguments fences[2]{{.type = 5}, {.type = 5}};
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(kernel.CreateContext(device, &contexts[i]), S_OK);
        ASSERT_EQ(kernel.CreateFence(device, &fences[i]), S_OK);
    }
    const u64 seven = 7, one = 1;
    const ddi::WaitFromGpuArguments wait{contexts[0].context, 1, &fences[0].fence, &seven};
    const ddi::SignalFromGpuArguments then = SignalOf(fences[1].fence, contexts[0].context, one);
    const ddi::SignalFromGpuArguments release = SignalOf(fences[0].fence, contexts[1].context, seven);
    kernel.WaitFromGpu(device, &wait);
    kernel.SignalFromGpu(device, &then);
    EXPECT_EQ(*fences[1].value, 0u) << "the first context waits";
    kernel.SignalFromGpu(device, &release);
    EXPECT_EQ(*fences[1].value, 1u);
    EXPECT_EQ(runtime.Alive(), "2 fences, 2 contexts");
}

TEST(RuntimeTest, ChosenCallsFail) {
    Runtime runtime;
    Client client{runtime};
    runtime.Fail("Allocate", 2, E_FAIL);
    const u32 allocation = client.Allocate(1);
    EXPECT_NE(allocation, 0u);
    EXPECT_EQ(client.Allocate(1), 0u);
    runtime.Fail("Deallocate");
    EXPECT_EQ(client.Free(allocation), E_OUTOFMEMORY);
    EXPECT_THAT(runtime.CallNames(), ElementsAre("Allocate", "Allocate", "Deallocate"));
    ExpectClean(runtime);

    ForEachFailingCall([](Runtime& each) {
        Client again{each};
        const u32 made[] = {again.Allocate(1), again.Allocate(2)};
        for (const u32 one : made) {
            if (one != 0) again.Free(one);
        }
    });
}

TEST(RuntimeTest, SlowPagingFinishesWhenItIsWaitedFor) {
    Runtime runtime;
    runtime.kernel.isPagingSlow = true;
    Client client{runtime};
    ddi::CreatePagingQueueArguments queue{};
    runtime.kernelCallbacks.CreatePagingQueue(client.device, &queue);
    const u32 allocation = client.Allocate(1);
    ddi::MakeResidentArguments resident{
        .pagingQueue = queue.pagingQueue, .count = 1, .allocations = &allocation};
    EXPECT_EQ(runtime.kernelCallbacks.MakeResident(client.device, &resident), E_PENDING);
    EXPECT_LT(*queue.fenceValue, resident.pagingFenceValue);
    const ddi::WaitFromCpuArguments wait{1, &queue.fence, &resident.pagingFenceValue, 0, 0};
    EXPECT_EQ(runtime.kernelCallbacks.WaitFromCpu(client.device, &wait), S_OK);
    EXPECT_GE(*queue.fenceValue, resident.pagingFenceValue);
}

// Every thread has a context of its own, and the contexts take turns by means of a fence.
TEST(RuntimeThreadsTest, ContextsOfSeveralThreadsRunTheirBatches) {
    constexpr u32 ThreadCount = 4, Rounds = 50;
    Runtime runtime;
    Buffer buffer(runtime, 4096);
    // Each thread has a command stream that adds 1 to a counter of its own.
    for (u32 i = 0; i < ThreadCount; ++i) {
        BRIVO::CmdMemoryAtomic increment{.destination = buffer.Address() + 8 * i};
        std::memcpy(&buffer.At<u8>(1024 + 64 * i), &increment, sizeof increment);
        buffer.At<u32>(1024 + 64 * i + sizeof increment) = BRIVO::CmdBatchEnd{}.header;
    }
    const u64 device = runtime.NewHandle();
    const ddi::KernelCallbacks& kernel = runtime.kernelCallbacks;
    ddi::CreateFenceArguments fence{.type = 5};
    kernel.CreateFence(device, &fence);
    std::vector<std::thread> threads;
    for (u32 i = 0; i < ThreadCount; ++i) {
        threads.emplace_back([&, i] {
            ddi::CreateContextArguments context{};
            kernel.CreateContext(device, &context);
            auto batch = std::make_unique<ddi::SubmitArguments>();
            batch->address = buffer.Address() + 1024 + 64 * i;
            batch->length = 64;
            batch->contextCount = 1;
            batch->contexts[0] = context.context;
            for (u64 round = 0; round < Rounds; ++round) {
                const u64 turn = round * ThreadCount + i, next = turn + 1;
                const ddi::WaitFromGpuArguments wait{context.context, 1, &fence.fence, &turn};
                const ddi::SignalFromGpuArguments signal = SignalOf(fence.fence, context.context, next);
                const ddi::WaitFromCpuArguments finish{1, &fence.fence, &next, 0, 0};
                kernel.WaitFromGpu(device, &wait);
                kernel.Submit(device, batch.get());
                kernel.SignalFromGpu(device, &signal);
                EXPECT_EQ(kernel.WaitFromCpu(device, &finish), S_OK);
            }
            const ddi::DestroyContextArguments destroy{context.context};
            kernel.DestroyContext(device, &destroy);
        });
    }
    for (std::thread& thread : threads) thread.join();
    for (u32 i = 0; i < ThreadCount; ++i) EXPECT_EQ(buffer.At<u64>(8 * i), Rounds);
    EXPECT_THAT(runtime.TakeProblems(), testing::IsEmpty());
}

TEST(AllocationsTest, OnlyThoseOfTheDriverFail) {
    const auto allocate = [] { ::operator delete(::operator new(8)); };
    FailAllocation(2);
    allocate();
    const InsideDriver inside;
    allocate();
    EXPECT_THROW(allocate(), std::bad_alloc);
    {
        const OutsideDriver left;
        FailAllocation(1);
        EXPECT_NO_THROW(allocate());
    }
    FailAllocation(0);
}

}  // namespace
}  // namespace sim
