#include "gpu/command_buffer.h"

#include <numeric>

#include "gpu/commands/streamer.h"
#include "sim/gpu/stream.h"
#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

using testing::ElementsAre;

struct CommandBufferTest : GpuTest {
    DeviceMemory memory{runtime};
    GpuPool pool{memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer};

    // Writes numbered commands, which `Follow` finds again in the stream.
    void Write(CommandBuffer& buffer, u32 first, u32 count = 1) {
        for (u32 i = first; i < first + count; ++i)
            new (buffer) CmdRegisterWrite{.offset = 0x2600, .value = i};
    }
    std::vector<u32> Follow(const BatchSegment& segment) {
        std::vector<u32> numbers;
        sim::StreamWalker walker(runtime.kernel, segment.GpuAddress(), segment.FirstLength());
        for (sim::Command command; walker.Next(command);) {
            if (command.Name() == "CmdRegisterWrite")
                numbers.push_back(command.Get(&CmdRegisterWrite::value));
        }
        return numbers;
    }
};

TEST_F(CommandBufferTest, OneStreamRunsThroughAllChunks) {
    CommandBuffer buffer;
    std::vector<u32> expected(100'000);
    std::iota(expected.begin(), expected.end(), 0u);
    u64 allocations = 0;
    for (int round = 0; round < 2; ++round) {
        buffer.Initialize(pool);
        BatchSegment segment(buffer);
        Write(buffer, 0, 100'000);
        segment.Settle();
        EXPECT_EQ(Follow(segment), expected);
        buffer.Release();
        pool.RecycleBlocks();
        if (round == 0) allocations = runtime.CallCount("Allocate");
    }
    EXPECT_GT(allocations, 5u);
    EXPECT_EQ(runtime.CallCount("Allocate"), allocations) << "the second round uses the first one's memory";
}

TEST_F(CommandBufferTest, LargeCommandsGetAChunkThatHoldsThem) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    BatchSegment segment(buffer);
    const std::vector<u32> nothing(75'000);
    for (u32 i = 0; i < 5; ++i) {
        Write(buffer, i);
        buffer.Write(nothing.data(), nothing.size() * 4);
    }
    segment.Settle();
    EXPECT_THAT(Follow(segment), ElementsAre(0, 1, 2, 3, 4));
    EXPECT_EQ(Guard([&] { buffer.Take(u64{1} << 40); }), E_OUTOFMEMORY);
}

// A list whose only call writes nothing is submitted like any other.
TEST_F(CommandBufferTest, AnEmptySegmentIsAStream) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    BatchSegment segment(buffer);
    segment.Settle();
    EXPECT_THAT(Follow(segment), ElementsAre());
}

TEST_F(CommandBufferTest, SegmentsAreLinkedAcrossBuffers) {
    CommandBuffer buffers[2];
    std::vector<BatchSegment> segments;
    for (CommandBuffer& buffer : buffers) buffer.Initialize(pool);
    for (u32 i = 0; i < 4; ++i) {
        segments.emplace_back(buffers[i % 2]);
        Write(buffers[i % 2], 1000 * i, 1000);
        segments.back().Settle();
    }
    for (u32 i = 1; i < 4; ++i) {
        ::new (segments[i - 1].Link()) CmdBatchJump{.target = segments[i].GpuAddress()};
    }
    std::vector<u32> expected(4000);
    std::iota(expected.begin(), expected.end(), 0u);
    EXPECT_EQ(Follow(segments[0]), expected);

    ::new (segments[1].Link()) CmdBatchEnd;
    EXPECT_EQ(Follow(segments[0]).size(), 2000u) << "a link can be removed again";
}

TEST_F(CommandBufferTest, KeepsTheChunksThatWereAllocatedInAdvance) {
    CommandBuffer buffer;
    buffer.InitializeGrowing(pool, 4096, 3);
    const u64 allocations = runtime.CallCount("Allocate"), start = buffer.Reserve(0).gpuAddress;
    for (int round = 0; round < 2; ++round) {
        BatchSegment segment(buffer);
        Write(buffer, 0, 1000);
        segment.Settle();
        EXPECT_EQ(segment.GpuAddress(), start);
        EXPECT_EQ(Follow(segment).size(), 1000u);
        buffer.RewindBatchBufferList();
    }
    EXPECT_EQ(runtime.CallCount("Allocate"), allocations);
    std::vector<u64> sizes;
    pool.ForEachBlock([&](const InternalBuffer& block) { sizes.push_back(block.size); });
    EXPECT_THAT(sizes, testing::ElementsAre(0x2000, 0x4000, 0x8000));
}

TEST_F(CommandBufferTest, RewindStartsAgainInTheSameMemory) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    buffer.RewindBatchBufferList();
    u64 allocations = 0;
    for (int round = 0; round < 8; ++round) {
        BatchSegment segment(buffer);
        Write(buffer, 0, 1000);
        segment.Settle();
        EXPECT_EQ(Follow(segment).size(), 1000u);
        buffer.RewindBatchBufferList();
        if (round == 3) allocations = runtime.CallCount("Allocate");
    }
    EXPECT_EQ(runtime.CallCount("Allocate"), allocations) << "by then, one chunk holds all commands";
}

}  // namespace
}  // namespace BRIVO
