#include "gpu/streamer_commands.h"

#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

struct StreamerCommandsTest : GpuTest {
    StreamerCommandsTest() { buffer.Initialize(pool); }

    // Records commands and runs them on the GPU. Returns the first dwords of `target`.
    template <class Record>
    std::array<u32, 8> Run(Record&& record) {
        BatchSegment segment(buffer);
        record();
        segment.Settle();
        std::memset(target->cpuAddress, 0xEE, 32);
        sim::GpuContext context;
        runtime.kernel.gpu.Run(context, segment.GpuAddress(), segment.FirstLength());
        return base::Load<std::array<u32, 8>>(target->cpuAddress);
    }

    DeviceMemory memory{runtime};
    GpuPool pool{memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer};
    const InternalBuffer* target = pool.AllocateBlock(4096);
    CommandBuffer buffer;
};

constexpr u32 Untouched = 0xEEEEEEEE;

TEST_F(StreamerCommandsTest, MemoryWritesTakeAnyNumberOfDwords) {
    const u32 values[] = {1, 2, 3, 4, 5, 6, 7};
    for (std::size_t count = 1; count <= std::size(values); ++count) {
        const auto dwords = Run([&] { EmitMemoryWrite(buffer, target->gpuAddress, {values, count}); });
        for (std::size_t i = 0; i < dwords.size(); ++i)
            EXPECT_EQ(dwords[i], i < count ? values[i] : Untouched);
    }
}

TEST_F(StreamerCommandsTest, RegistersAreStoredAndReloadedIfNeeded) {
    for (const bool reloads : {false, true}) {
        runtime.kernel.gpu.ClearLog();
        const auto dwords = Run([&] {
            new (buffer) CmdRegisterWrite{.offset = Register::General(1), .value = 77};
            EmitRegisterStore(buffer, {.reloadAfterRegisterStore = reloads}, Register::General(1),
                              target->gpuAddress + 4);
        });
        EXPECT_THAT(std::span(dwords).first(3), testing::ElementsAre(Untouched, 77, Untouched));
        EXPECT_EQ(runtime.kernel.gpu.commands.size(), reloads ? 4u : 3u);
    }
}

}  // namespace
}  // namespace BRIVO
