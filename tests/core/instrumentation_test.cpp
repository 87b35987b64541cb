#include "core/device.h"
#include "gpu/commands/streamer.h"
#include "platform/control.h"
#include "sim/command_list.h"
#include "sim/modules/instrumentation_control.h"
#include "sim/modules/memory_layout_control.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> notifications;
void* reportedDevice;

class InstrumentationTest : public sim::SimulatorTest {
  protected:
    InstrumentationTest() {
        notifications.clear();
        tool->entries.DeviceCreated = [](void* device) {
            notifications.push_back("created");
            reportedDevice = device;
        };
        tool->entries.DeviceDestroyed = [](void* device) {
            notifications.push_back(device == reportedDevice ? "destroyed" : "destroyed another");
        };
    }

    sim::InstrumentationTool tool;
    sim::FrontEnd frontEnd;
};

TEST_F(InstrumentationTest, IsNotifiedOfDevices) {
    {
        const sim::Adapter adapter(runtime);
        const sim::Device device(adapter);
        EXPECT_THAT(notifications, ElementsAre("created"));
        runtime.Fail("CreatePagingQueue");
        const sim::Device failed(adapter);
    }
    EXPECT_THAT(notifications, ElementsAre("created", "destroyed"));
    EXPECT_EQ(tool->opened.version, 0x50003u);
    EXPECT_EQ(tool->opened.deviceId, 0x1001u);
}

TEST_F(InstrumentationTest, IsNotifiedWhileTheHandleIsValidAndWithoutAVideoPart) {
    static constexpr auto Describe = [](void* device) {
        const BRIVO::HandleRecord& handle = *static_cast<BRIVO::Device*>(device)->handle;
        notifications.push_back(std::string(handle.object == device ? "handle" : "") +
                                (sim::MemoryLayout().alive.translationTables != 0 ? ", page tables" : "") +
                                (handle.reserved[0] != 0 ? ", video" : ""));
    };
    tool->entries.DeviceCreated = tool->entries.DeviceDestroyed = Describe;
    const sim::Adapter adapter(runtime);
    EXPECT_NE(sim::Device(adapter).Handle()->reserved[0], 0u);
    EXPECT_THAT(notifications, ElementsAre("handle, page tables", "handle"));
}

TEST_F(InstrumentationTest, IsNotifiedOfADeviceThatTheKernelModeDriverThenRefuses) {
    // The kernel-mode driver is notified of this program's devices.
    platform::control::SetExecutablePath("C:\\Games\\winpixenginehost.exe");
    const sim::Adapter adapter(runtime);
    runtime.Fail("CreateContext", 1, 1);
    const sim::Device device(adapter);
    EXPECT_EQ(device.Result(), E_FAIL);
    EXPECT_EQ(device.Handle()->object, nullptr);
    EXPECT_THAT(notifications, ElementsAre("created", "destroyed"));
}

TEST_F(InstrumentationTest, GetsItsOwnNumbersForTheGpus) {
    for (const auto& [family, platform] : std::map<u32, u32>{
             {11, 1}, {12, 2}, {13, 0}, {15, 4}, {16, 4}, {17, 5}, {18, 6}, {3077, 5}, {3079, 5}}) {
        const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::ProductFamily, family));
        EXPECT_EQ(tool->opened.platform, platform) << family;
    }
}

TEST_F(InstrumentationTest, IsNotCalledAfterItRefuses) {
    tool->answer = 1;
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    EXPECT_THAT(notifications, IsEmpty());
}

TEST_F(InstrumentationTest, GetsBuffers) {
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    const siblings::VtrakServices& services = *tool->opened.services;
    siblings::VtrakBuffer buffer{};
    ASSERT_EQ(services.AllocateBuffer(reportedDevice, 5000, &buffer), siblings::VtrakOk);
    EXPECT_EQ(buffer.size, 5000u);
    std::memset(buffer.cpuAddress, 1, 8192);
    EXPECT_EQ(runtime.kernel.addresses.Find(buffer.gpuAddress + 8191)->memory[0], 1);
    EXPECT_EQ(services.FreeBuffer(reportedDevice, &buffer), siblings::VtrakOk);
    EXPECT_EQ(services.FreeBuffer(reportedDevice, &buffer), siblings::VtrakFailed) << "it is freed already";

    ASSERT_EQ(services.AllocateKernelBuffer(reportedDevice, 100, &buffer), siblings::VtrakOk);
    EXPECT_EQ(services.FreeBuffer(reportedDevice, &buffer), siblings::VtrakFailed) << "it is a kernel buffer";
    EXPECT_EQ(services.FreeKernelBuffer(reportedDevice, &buffer), siblings::VtrakOk);
    EXPECT_EQ(services.AllocateBuffer(nullptr, 1, &buffer), siblings::VtrakInvalid);
    runtime.Fail("Allocate");
    EXPECT_EQ(services.AllocateBuffer(reportedDevice, 1 << 20, &buffer), siblings::VtrakNoMemory);

    bool answer = true;
    EXPECT_EQ(services.HasQueueReached(reportedDevice, 99, 1, &answer), siblings::VtrakFailed);
    EXPECT_TRUE(answer);
    EXPECT_EQ(services.WaitForQueue(reportedDevice, 99, 1), siblings::VtrakFailed);
}

TEST_F(InstrumentationTest, FollowsTheWorkOfQueues) {
    static std::vector<u64> submission;
    tool->entries.NotifySubmit = [](void*, u64 queue, const u64* lists, u32 count, u64, u64 value) {
        submission = {queue, value};
        submission.insert(submission.end(), lists, lists + count);
    };
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    const siblings::VtrakServices& services = *tool->opened.services;
    bool answer = false;
    {
        const sim::CommandQueue queue(device);
        const sim::CommandAllocator allocator(device);
        const sim::CommandPool pool(device, allocator);
        const sim::CommandList list(device, pool);
        list.WriteImmediate(0, 0);
        list.Close();
        for (const u64 value : {1, 2}) {
            queue.Execute({&list});
            const auto& commands = runtime.kernel.gpu.commands;
            const auto& last = *commands[commands.size() - 2];
            EXPECT_EQ(last.Name(), "CmdPipeFlush");
            EXPECT_EQ(last.Get(&BRIVO::CmdPipeFlush::flags), BRIVO::CmdPipeFlush::WriteFlush)
                << "the tool reads what the list has written";
            ASSERT_EQ(submission.size(), 3u);
            EXPECT_EQ(submission[1], value);
            EXPECT_EQ(services.WaitForQueue(reportedDevice, submission[0], value), siblings::VtrakOk);
        }
        EXPECT_EQ(services.HasQueueReached(reportedDevice, submission[0], 2, &answer), siblings::VtrakOk);
        EXPECT_TRUE(answer);
        EXPECT_EQ(services.HasQueueReached(reportedDevice, submission[0], 3, &answer), siblings::VtrakOk);
        EXPECT_FALSE(answer);
    }
    EXPECT_EQ(services.HasQueueReached(reportedDevice, submission[0], 2, &answer), siblings::VtrakFailed);
}

}  // namespace
