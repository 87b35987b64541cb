#include "sim/modules/memory_layout_control.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;

using NewQueue = sim::ApplicationTest;

TEST_F(NewQueue, SetsTheStateThatListsStartFrom) {
    using Words = std::vector<u32>;
    runtime.kernel.gpu.ClearLog();
    const sim::CommandQueue queue(app->device);
    std::vector<Words> commands;
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands)
        commands.emplace_back(command->dwords.begin(), command->dwords.end());
    const std::vector<Words> expected = {
        {0x69041312},
        {0x11000001, 0x7034, 0x60000160},
        {0x69041310},
        {0x11000001, 0x7034, 0x60000060},
        {0x78260000, 0},
        {0x78270000, 0},
        {0x78280000, 0},
        {0x78290000, 0},
        {0x782A0000, 0},
        {0x11000001, 0x7014, 0x10001000},
        {0x11000001, 0x20D8, 0x00900090},
        {0x79000002, 0, 0x3FFF3FFF, 0},
        {0x790A0001, 0x54549292, 0x35359292},
        {0x784C0000, 0},
        {0x61010011, 0x121, 2, 0x160000, 0xE0, 0, 0x101, 1, 0x181, 1, 0x1A1, 2, 0xFFFFF001, 0xFFFFF001,
         0xFFFFF001, 0xFFFFF001, 0xE1, 0, 0},
        {0x7A000004, 0, 0, 0, 0, 0},
        {0x61020001, 0, 0},
        {0x61040001, 0, 0},
        {0x11000001, 0x7004, 0x00100990},
        {0x791C0007, 0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408, 0xF1BF173D, 0x53D97B95, 0xAE2AE662,
         0x008844CC},
        {0x05000000},
    };
    EXPECT_EQ(commands, expected);
}

TEST_F(NewQueue, RunsTheInitialWorkOfThePageTables) {
    sim::MemoryLayout().initialWorkAddress = app->buffer.Address();
    const sim::CommandQueue queue(app->device);
    ASSERT_EQ(queue.Result(), S_OK);
    EXPECT_THAT((app->buffer.At<std::array<u32, 7>>()), ElementsAre(1, 2, 3, 4, 5, 6, 7));
}

TEST_F(NewQueue, WithoutARuntimeHandleGetsItsContextFromTheDevice) {
    StartOn(sim::FrontEnd().With(sim::Switch::HardwareQueues));
    runtime.ClearLog();
    const ddi::CreateCommandQueueArguments arguments{};
    const sim::PrivateMemory queue;
    ASSERT_EQ(app->device.Call(slot::CreateCommandQueue, &arguments, queue.Handle(), 0), S_OK);
    app->device.Call(slot::DestroyCommandQueue, queue.Handle());
    EXPECT_THAT(runtime.CallNames(),
                IsSupersetOf({"CreateContext", "CreateHardwareQueue", "HardwareSubmit", "DestroyContext"}));
}

TEST_F(NewQueue, AnswersItsSmallEntriesWithoutTheRuntime) {
    runtime.ClearLog();
    std::array<u32, 6> record{};
    app->queue.Call(slot::InvalidateQueueOutputRecord, &record);
    app->queue.Call(slot::NoOpCommandQueueCall, 1);
    EXPECT_THAT(record, ElementsAre(0, 0, 0, 0, 0xFFFFFFFF, 0));
    EXPECT_THAT(runtime.CallNames(), testing::IsEmpty());
    app->queue.Call(slot::InvalidateQueueOutputRecord, nullptr);
    EXPECT_THAT(Errors(), ElementsAre(E_INVALIDARG));
}

}  // namespace
