#include "gpu/pool.h"

#include <span>
#include <thread>

#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

constexpr u64 KiB = 1024;

struct PoolTest : GpuTest {
    DeviceMemory memory{runtime};
};
using PoolThreadsTest = PoolTest;

TEST_F(PoolTest, BlocksHaveThePrioritySetForThePoolOrThatOfTheirKind) {
    const struct {
        MemoryKind kind;
        std::optional<ResidencyPriority> own;
        u32 priority, flags;
    } cases[] = {
        {MemoryKind::Buffer, {}, 0xA0000000, 0},
        {MemoryKind::NormalPriorityBuffer, {}, 0x78000000, 0},
        {MemoryKind::Buffer, ResidencyPriority::Low, 0x50000000, 4},
        {MemoryKind::NormalPriorityBuffer, ResidencyPriority::High, 0xA0000000, 4},
    };
    for (const auto& [kind, own, priority, flags] : cases) {
        GpuPool pool(memory, kind, MemoryUsage::CommandBuffer, own);
        const auto& allocation = runtime.kernel.FindAllocation(pool.AllocateBlock(KiB)->allocation);
        EXPECT_EQ(allocation.priority, priority);
        EXPECT_EQ(allocation.flags, flags);
    }
}

TEST_F(PoolTest, TakesTheSmallestBlockThatFits) {
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer);
    const InternalBuffer* blocks[] = {pool.AllocateBlock(8 * KiB), pool.AllocateBlock(16 * KiB),
                                      pool.AllocateBlock(12 * KiB)};
    for (const InternalBuffer* block : blocks) pool.Return(block);
    EXPECT_NE(pool.AllocateBlock(16 * KiB), blocks[1]) << "the GPU may still use it";
    pool.RecycleBlocks();

    runtime.ClearLog();
    EXPECT_EQ(pool.AllocateBlock(8248), blocks[2]);
    EXPECT_EQ(pool.AllocateBlock(16 * KiB), blocks[1]);
    EXPECT_EQ(pool.AllocateBlock(4 * KiB), blocks[0]);
    EXPECT_EQ(pool.AllocateBlock(0), nullptr);
    EXPECT_EQ(runtime.CallNames().size(), 0u);
    pool.AllocateBlock(4 * KiB);
    EXPECT_EQ(runtime.CallCount("Allocate"), 1u) << "nothing is left";
}

TEST_F(PoolTest, SizesOfProcessMemoryDependOnItsKind) {
    const std::tuple<MemoryKind, u64, u64> cases[] = {{MemoryKind::Cpu, 4097, 8192},
                                                      {MemoryKind::CpuPage, 0, 4096},
                                                      {MemoryKind::CpuPage, 9000, 4096},
                                                      {MemoryKind::CpuRecord, 33, 64}};
    for (const auto& [kind, asked, size] : cases) {
        GpuPool pool(memory, kind);
        const InternalBuffer* block = pool.AllocateBlock(asked);
        EXPECT_EQ(block->size, size);
        EXPECT_EQ(block->gpuAddress, reinterpret_cast<u64>(block->cpuAddress));
        std::memset(block->cpuAddress, 1, size);
    }
}

TEST_F(PoolTest, FreesAnOwnedBlockWithItsOwner) {
    GpuPool pool(memory, MemoryKind::Instructions);
    const InternalBuffer* kept = pool.AllocateBlock(100);
    { const GpuPool::Owned owned = pool.TakeOwned(100); }
    std::vector<const InternalBuffer*> blocks;
    pool.ForEachBlock([&](const InternalBuffer& block) { blocks.push_back(&block); });
    EXPECT_THAT(blocks, testing::ElementsAre(kept));
}

TEST_F(PoolThreadsTest, NeverShareABlock) {
    runtime.keepsLog = false;
    GpuPool pool(memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer);
    const auto use = [&pool](u8 mark) {
        for (int i = 0; i < 200; ++i) {
            const InternalBuffer* block = pool.AllocateBlock(4096);
            std::memset(block->cpuAddress, mark, 4096);
            for (const u8 byte : std::span(block->cpuAddress, 4096)) ASSERT_EQ(byte, mark);
            pool.Return(block);
            if (i % 8 == 0) pool.RecycleBlocks();
        }
    };
    std::vector<std::jthread> threads;
    for (u8 mark = 1; mark <= 4; ++mark) threads.emplace_back(use, mark);
}

}  // namespace
}  // namespace BRIVO
