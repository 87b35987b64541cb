#include "gpu/arena.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/streamer.h"
#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

// Allocates, grows, reuses and frees memory as command lists do.
void UseMemory(sim::Runtime& runtime, const DeviceMemory::Options& options) {
    const DeviceMemory memory(runtime, options);
    GpuPool commandPool(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer);
    GpuPool statePool(memory, MemoryKind::DynamicState);
    GpuPool programPool(memory, MemoryKind::Instructions);
    const GpuPool::Owned program = programPool.TakeOwned(0x3000);
    CommandBuffer buffer;
    ChunkArena arena;
    StateHeap heap;
    for (int round = 0; round < 2; ++round) {
        buffer.Initialize(commandPool);
        arena.Initialize(statePool);
        heap.Initialize(commandPool);
        BatchSegment segment(buffer);
        for (int i = 0; i < 1500; ++i) new (buffer) CmdPipeFlush;
        segment.Settle();
        buffer.RewindBatchBufferList();
        buffer.Take(100'000);
        arena.Reserve(3000);
        arena.Reserve(3000);
        heap.ReserveStateHeapSpace(128000);
        buffer.Release();
        arena.Release();
        heap.Release();
        commandPool.RecycleBlocks();
        statePool.RecycleBlocks();
    }
}

TEST(MemoryFailureTest, LeavesNothingBehind) {
    const sim::Machine machine;
    for (const bool isPagingSlow : {false, true}) {
        for (const DeviceMemory::Options& options : {DeviceMemory::Options{false, ddi::Interface20 - 1},
                                                     DeviceMemory::Options{false, ddi::Interface80},
                                                     DeviceMemory::Options{true, ddi::Interface20 - 1},
                                                     DeviceMemory::Options{true, ddi::Interface80}}) {
            sim::ForEachFailingCall(
                [&](sim::Runtime& runtime) {
                    runtime.kernel.isPagingSlow = isPagingSlow;
                    const HRESULT result = Guard([&] { UseMemory(runtime, options); });
                    const std::string failed = runtime.FailedCall();
                    const HRESULT expected = failed == "CreatePagingQueue" ? E_FAIL : E_OUTOFMEMORY;
                    EXPECT_EQ(result, failed.empty() ? S_OK : expected);
                },
                E_FAIL);
        }
    }
    EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
}

TEST(MemoryFailureTest, SurvivesALayoutModuleWithoutMemory) {
    const sim::Machine machine;
    auto& layouts = sim::MemoryLayout();
    bool hasFailed = true;
    for (u32 n = 2; hasFailed; ++n) {  // the first call opens the module
        sim::Runtime runtime;
        layouts.FailCall(n);
        const HRESULT result = Guard([&] { UseMemory(runtime, {}); });
        hasFailed = layouts.failure == sim::MemoryLayoutControl::Failure::None;
        EXPECT_EQ(result, hasFailed ? E_OUTOFMEMORY : S_OK);
        sim::ExpectClean(runtime);
        EXPECT_EQ(layouts.alive.Total(), 0);
    }
    layouts.Reset();
}

}  // namespace
}  // namespace BRIVO
