#include "gpu/translation_table.h"

#include "tests/gpu/gpu_test.h"

namespace BRIVO {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// A memory-layout module that stores the callbacks that it gets, and counts destructions.
const siblings::SkmQueueCallbacks* queueCallbacks = nullptr;
int destroyed = 0;
const siblings::SkmClientOperations Operations = {
    .CreateTranslationTable = [](siblings::SkmClient*, const siblings::SkmQueueCallbacks* callbacks,
                                 u32) -> siblings::SkmTranslationTable* {
        queueCallbacks = callbacks;
        return nullptr;
    },
    .DestroyTranslationTable = [](siblings::SkmClient*, siblings::SkmTranslationTable*) { ++destroyed; },
};

class TranslationTableTest : public GpuTest {
  protected:
    TranslationTableTest() {
        commands.Initialize(pool);
        start = static_cast<u8*>(commands.Take(4)) + 4;
    }

    std::vector<u32> Words(std::size_t count) {
        std::vector<u32> words(count);
        std::memcpy(words.data(), start, count * sizeof(u32));
        start += count * sizeof(u32);
        return words;
    }

    siblings::SkmClient client{&Operations};
    const TranslationTable table{client};
    DeviceMemory memory{runtime};
    GpuPool pool{memory, MemoryKind::Buffer, MemoryUsage::CommandBuffer};
    CommandBuffer commands;
    HardwareSwitches switches;
    TranslationTableTarget target{commands, switches, 0x8000'0000'1000};
    const u8* start;
};

TEST_F(TranslationTableTest, WritesTheCommandsOfTheModule) {
    constexpr u32 Data[] = {7, 8};
    EXPECT_EQ(queueCallbacks->Prolog(&target), 1u);
    EXPECT_THAT(Words(18), ElementsAre(0x7A000004, 0x00101021, 0, 0, 0, 0, 0x7A000004, 0xC0C, 0, 0, 0, 0,
                                       0x7A000004, 0x10, 0, 0, 0, 0));
    EXPECT_EQ(queueCallbacks->WriteDwords(&target, 1, 0x1001, Data), 1u);
    EXPECT_THAT(Words(5), ElementsAre(0x10000002, 0x1000, 0, 7, 0));
    EXPECT_EQ(queueCallbacks->WriteDwords(&target, 2, 0x1000, Data), 1u);
    EXPECT_THAT(Words(5), ElementsAre(0x10000003, 0x1000, 0, 7, 8));
    EXPECT_EQ(queueCallbacks->WriteQword(&target, 0xFFFF'8000'0000'1000, 0x2'0000'0001), 1u);
    EXPECT_EQ(queueCallbacks->WriteQword2(&target, 0x1000, 3), 1u);
    EXPECT_THAT(Words(10), ElementsAre(0x10200003, 0x1000, 0x8000, 1, 2, 0x10200003, 0x1000, 0, 3, 0));
    EXPECT_EQ(queueCallbacks->CopyMemory(&target, 0x8000'0000'0001, 0x2000), 1u);
    EXPECT_THAT(Words(5), ElementsAre(0x17000003, 0, 0xFFFF8000, 0x2000, 0));
    EXPECT_EQ(queueCallbacks->WriteRegisters(&target, 0x2'0000'0001, 0xFF80'2604'FF80'2600), 1u);
    EXPECT_THAT(Words(6), ElementsAre(0x11000001, 0x2600, 1, 0x11000001, 0x2604, 2));
    EXPECT_EQ(queueCallbacks->Epilog(&target), 1u);
    EXPECT_THAT(Words(6), ElementsAre(0x7A000004, 0x00140000, 0, 0, 0, 0));
}

TEST_F(TranslationTableTest, FlushesAsTheGpuNeeds) {
    switches.emptyFlushFirst = switches.fenceOnVertexFetchInvalidate = true;
    queueCallbacks->Prolog(&target);
    const u64 lastCommand = reinterpret_cast<u64>(start) + 18 * sizeof(u32);
    Words(6);
    EXPECT_THAT(Words(6), ElementsAre(0x7A000004, 0, 0, 0, 0, 0));
    Words(6);
    EXPECT_THAT(Words(6), ElementsAre(0x7A000004, 0x4010, 0x1000, 0xFFFF8000, static_cast<u32>(lastCommand),
                                      static_cast<u32>(lastCommand >> 32)));
}

TEST_F(TranslationTableTest, SplitsWhatOneCommandCannotHold) {
    const std::vector<u32> data(1500, 9);
    EXPECT_EQ(queueCallbacks->WriteDwords(&target, 1500, 0x1000, data.data()), 1u);
    EXPECT_THAT(Words(3), ElementsAre(0x100003FF, 0x1000, 0));
}

TEST_F(TranslationTableTest, ReportsFailuresWithoutThrowing) {
    EXPECT_EQ(queueCallbacks->Prolog(nullptr), 0u);
    EXPECT_EQ(queueCallbacks->WriteQword(nullptr, 0, 0), 0u);
    runtime.Fail("Allocate");
    const std::vector<u32> data(1000);
    u32 isWritten = 1;
    for (int i = 0; i < 100 && isWritten; ++i)
        isWritten = queueCallbacks->WriteDwords(&target, 1000, 0x1000, data.data());
    EXPECT_EQ(isWritten, 0u);
}

TEST(TranslationTable, IsDestroyedByTheModuleEvenIfItIsNull) {
    destroyed = 0;
    siblings::SkmClient client{&Operations};
    EXPECT_EQ(TranslationTable(client).Get(), nullptr);
    EXPECT_EQ(destroyed, 1);
}

}  // namespace
}  // namespace BRIVO
