#include "sim/modules/memory_layout_control.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsSupersetOf;

using NewQueue = sim::ApplicationTest;

TEST_F(NewQueue, HasRunTheFirstWorkOfThePageTables) {
    sim::MemoryLayout().initialWorkAddress = app->buffer.Address();
    const sim::CommandQueue queue(app->device);
    ASSERT_EQ(queue.Result(), S_OK);
    EXPECT_THAT((app->buffer.At<std::array<u32, 7>>()), ElementsAre(1, 2, 3, 4, 5, 6, 7));
}

TEST_F(NewQueue, ThatTheRuntimeDoesNotNameGetsItsContextFromTheDevice) {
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
