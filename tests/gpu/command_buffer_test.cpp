#include "gpu/command_buffer.h"

#include <numeric>

#include "gpu/commands.h"
#include "sim/gpu/stream.h"
#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

using testing::ElementsAre;

struct CommandBufferTest : GpuTest {
    DeviceMemory memory{runtime};
    GpuPool pool{memory, MemoryKind::Buffer, 1};

    // Numbered commands, which a test finds again in the stream.
    void Write(CommandBuffer& buffer, u32 first, u32 count = 1) {
        for (u32 i = first; i < first + count; ++i)
            new (buffer) CmdRegisterWrite{.offset = 0x2600, .value = i};
    }
    std::vector<u32> Follow(const BatchSegment& segment) {
        std::vector<u32> numbers;
        sim::StreamWalker walker(runtime.kernel, segment.GpuAddress(), segment.FirstLength());
        for (sim::Command command; walker.Next(command);) {
            if (command.Name() == "CmdRegisterWrite") numbers.push_back(command[2]);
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
        BatchSegment segment(buffer, 0);
        Write(buffer, 0, 100'000);
        segment.Settle();
        EXPECT_EQ(Follow(segment), expected);
        buffer.Release();
        pool.Recycle();
        if (round == 0) allocations = runtime.CallCount("Allocate");
    }
    EXPECT_GT(allocations, 5u);
    EXPECT_EQ(runtime.CallCount("Allocate"), allocations) << "the second round uses the first one's memory";
}

TEST_F(CommandBufferTest, LargeCommandsGetAChunkThatHoldsThem) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    BatchSegment segment(buffer, 0);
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
    BatchSegment segment(buffer, 0);
    segment.Settle();
    EXPECT_THAT(Follow(segment), ElementsAre());
}

TEST_F(CommandBufferTest, SegmentsAreLinkedInTheirOrder) {
    CommandBuffer buffers[2];
    for (CommandBuffer& buffer : buffers) buffer.Initialize(pool);
    std::vector<BatchSegment> segments;
    std::vector<BatchSegment*> order;
    segments.reserve(5);
    const u32 kinds[] = {0, 1, 0, BatchSegment::SeparateKind, BatchSegment::SeparateKind};
    for (u32 i = 0; i < std::size(kinds); ++i) {
        segments.emplace_back(buffers[i % 2], kinds[i]);
        Write(buffers[i % 2], i);
        segments.back().Settle();
        order.push_back(&segments.back());
    }
    ChainBatchSegments(order);
    EXPECT_THAT(Follow(segments[0]), ElementsAre(0, 1, 2));
    EXPECT_THAT(Follow(segments[3]), ElementsAre(3, 4));

    segments[1].End();
    EXPECT_THAT(Follow(segments[0]), ElementsAre(0, 1)) << "a link can be taken back";
}

TEST_F(CommandBufferTest, DiscardTakesBackOnlyWhatWasNotSettled) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    BatchSegment never(buffer, 0);
    Write(buffer, 0, 2000);  // some chunks
    never.Discard();

    BatchSegment kept(buffer, 0);
    Write(buffer, 7);
    kept.Settle();
    kept.Discard();
    BatchSegment last(buffer, 0);
    Write(buffer, 8, 3000);
    last.Discard();
    BatchSegment next(buffer, 0);
    Write(buffer, 9);
    next.Settle();
    kept.ContinueWith(next);
    EXPECT_THAT(Follow(kept), ElementsAre(7, 9));
}

TEST_F(CommandBufferTest, RewindStartsAgainInTheSameMemory) {
    CommandBuffer buffer;
    buffer.Initialize(pool);
    buffer.Rewind();
    u64 allocations = 0;
    for (int round = 0; round < 8; ++round) {
        BatchSegment segment(buffer, 0);
        Write(buffer, 0, 1000);
        segment.Settle();
        EXPECT_EQ(Follow(segment).size(), 1000u);
        buffer.Rewind();
        if (round == 3) allocations = runtime.CallCount("Allocate");
    }
    EXPECT_EQ(runtime.CallCount("Allocate"), allocations) << "it has settled on one chunk that holds all";
}

}  // namespace
}  // namespace BRIVO
