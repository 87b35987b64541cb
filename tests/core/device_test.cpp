#include "sim/device.h"

#include <thread>

#include "core/device.h"
#include "core/trace_provider.h"
#include "platform/control.h"
#include "sim/command_list.h"
#include "sim/modules/compiler_control.h"
#include "sim/modules/memory_layout_control.h"
#include "sim/modules/video_control.h"
#include "sim/testing.h"

namespace {

using testing::AnyOf;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr ddi::DdiVersion Version(u64 interface, u64 build = 0) {
    return {interface << 32 | build << 16};
}

// The versions before and after each change in how a device is made.
constexpr ddi::DdiVersion BorderVersions[] = {Version(ddi::Interface10), Version(ddi::Interface20),
                                              Version(ddi::Interface30), Version(ddi::Interface40),
                                              Version(ddi::Interface80, 92)};

void ExpectModulesClean() {
    EXPECT_EQ(sim::MemoryLayout().alive.Total(), 0);
    EXPECT_EQ(sim::Compiler().Problems(), "");
}

sim::FrontEnd WithSystemRoutine(bool sharesAddresses) {
    sim::FrontEnd frontEnd;
    frontEnd.With(sim::Switch::SystemRoutine);
    return sharesAddresses ? frontEnd.ShareAddresses() : frontEnd;
}

template <class Check>
void ForEachKindOfDevice(Check&& check) {
    for (const bool sharesAddresses : {false, true}) {
        for (const ddi::DdiVersion version : BorderVersions) {
            SCOPED_TRACE(testing::Message() << std::hex << "version 0x" << version.word
                                            << (sharesAddresses ? ", shared addresses" : ""));
            check(WithSystemRoutine(sharesAddresses), version);
        }
    }
}

class DeviceTest : public testing::Test {
  protected:
    DeviceTest() { sim::Video().Reset(); }

    sim::Machine machine;
};

TEST_F(DeviceTest, SurvivesEachFailingCallback) {
    // The kernel-mode driver is notified of this program's devices.
    platform::control::SetExecutablePath("C:\\Games\\winpixenginehost.exe");
    ForEachKindOfDevice([](const sim::FrontEnd& frontEnd, ddi::DdiVersion version) {
        constexpr HRESULT Failure = E_ACCESSDENIED;
        sim::ForEachFailingCall(
            [&](sim::Runtime& runtime) {
                const sim::Adapter adapter(runtime, frontEnd);
                const sim::Device first(adapter, version), second(adapter, version);
                const std::string failed = runtime.FailedCall();
                const HRESULT result = Failed(first.Result()) ? first.Result() : second.Result();
                if (failed.empty() || failed == "QueryAdapterInfo" || failed == "CreateContext") {
                    EXPECT_EQ(result, S_OK);
                } else {
                    EXPECT_EQ(result, failed == "CreatePagingQueue" ? Failure : E_OUTOFMEMORY);
                }
            },
            Failure);
    });
    ExpectModulesClean();
}

TEST_F(DeviceTest, SurvivesEachFailingAllocation) {
    for (const bool sharesAddresses : {false, true}) {
        sim::ForEachFailingAllocation([&](sim::Runtime& runtime) {
            const sim::Adapter adapter(runtime, WithSystemRoutine(sharesAddresses));
            // A module that runs out of memory fails in its own way.
            EXPECT_THAT(adapter.Result(), AnyOf(S_OK, E_OUTOFMEMORY, E_FAIL));
            if (!adapter.IsOpen()) return;
            const sim::Device device(adapter);
            EXPECT_THAT(device.Result(), AnyOf(S_OK, E_OUTOFMEMORY, E_FAIL));
        });
    }
    ExpectModulesClean();
}

struct Refusal {
    const char* why;
    std::function<void(sim::Runtime&, sim::FrontEnd&)> change;
    ddi::DdiVersion version;
    HRESULT result;
};

TEST_F(DeviceTest, IsRefusedIfItCouldNotWork) {
    const Refusal refusals[] = {
        {"older interface", [](auto&, auto&) {}, Version(0xB0030), E_INVALIDARG},
        {"newer interface", [](auto&, auto&) {}, Version(0xD0030), E_INVALIDARG},
        {"no GPU address mapping",
         [](auto&, auto& frontEnd) { frontEnd.Without(sim::Switch::MapsGpuAddresses); }, sim::Device::Newest,
         E_INVALIDARG},
        {"no escape",
         [](auto& runtime, auto& frontEnd) {
             runtime.kernelCallbacks.Escape = nullptr;
             frontEnd.With(sim::Switch::TileUpdatesInBatches);
         },
         sim::Device::Newest, E_FAIL},
    };
    for (const Refusal& refusal : refusals) {
        SCOPED_TRACE(refusal.why);
        sim::Runtime runtime;
        sim::FrontEnd frontEnd;
        refusal.change(runtime, frontEnd);
        {
            const sim::Adapter adapter(runtime, frontEnd);
            const sim::Device device(adapter, refusal.version);
            EXPECT_EQ(device.Result(), refusal.result);
            EXPECT_FALSE(device.IsCreated());
            EXPECT_EQ(runtime.CallCount("QueryAdapterInfo"), 0u) << "no video part was made";
        }
        sim::ExpectClean(runtime);
    }
}

TEST_F(DeviceTest, NeedsTheEscapeCallbackOnlyIfTheFrontEndSaysSo) {
    sim::Runtime runtime;
    runtime.kernelCallbacks.Escape = nullptr;
    const sim::Adapter adapter(runtime);
    EXPECT_EQ(sim::Device(adapter).Result(), S_OK);
}

TEST_F(DeviceTest, ProvidesItsEscapeToTheLayoutModuleFromFamily12On) {
    for (const u32 family : {11, 12}) {
        SCOPED_TRACE(family);
        sim::Runtime runtime;
        sim::FrontEnd frontEnd;
        frontEnd.With(sim::Switch::TileUpdatesInBatches).With(sim::Switch::LayoutModuleEscapes);
        const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::ProductFamily, family));
        EXPECT_EQ(sim::Device(adapter).Result(), S_OK);
        runtime.ClearLog();
        sim::MemoryLayout().FailCall(1);
        const HRESULT result = sim::Device(adapter).Result();
        sim::MemoryLayout().Reset();
        EXPECT_EQ(result == E_OUTOFMEMORY && runtime.CallNames().empty(), family == 12)
            << "refused before anything else";
    }
}

TEST_F(DeviceTest, AnnouncesItselfForSomeApplications) {
    platform::control::SetExecutablePath("C:\\Games\\winpixenginehost.exe");
    platform::control::SetSimulatedModules({"dwm.exe", "dwmredir.dll", "dwmcore.dll"});
    sim::Runtime runtime;
    sim::FrontEnd frontEnd;
    const sim::Adapter adapter(runtime, frontEnd.With(sim::Switch::HardwareQueues));
    const sim::Device device(adapter);
    const auto contexts = runtime.ArgumentsOf<ddi::CreateContextArguments>("CreateContext");
    ASSERT_EQ(contexts.size(), 1u);
    EXPECT_EQ(contexts[0].engineAffinity, 1u);
    EXPECT_EQ(contexts[0].flags, 0x11u);
    std::vector<u8> expected(96);
    base::Store<u32>(expected.data(), 12, platform::ProcessId());
    expected[17] = expected[36] = expected[69] = 1;
    expected[84] = 7;
    EXPECT_EQ(runtime.PrivateData("CreateContext")[0], expected);
    EXPECT_EQ(runtime.CallCount("DestroyContext"), 1u);

    // The caller would take 1 for success.
    runtime.Fail("CreateContext", 1, 1);
    EXPECT_EQ(sim::Device(adapter).Result(), E_FAIL);
}

TEST_F(DeviceTest, StartsSubmissionsWithItsSystemRoutine) {
    sim::Runtime runtime;
    const auto commandsOf = [](const sim::Device& device) {
        std::array<u32, 12> words;
        const auto& object = BRIVO::ObjectFromHandle<BRIVO::Device>(device.Handle());
        std::memcpy(words.data(), &object.systemRoutine.Commands(), sizeof words);
        return words;
    };
    {
        const sim::Adapter adapter(runtime);
        const sim::Device device(adapter);
        EXPECT_THAT(commandsOf(device),
                    ElementsAre(0x7A000004, 0, 0, 0, 0, 0, 0x61020001, 0, 0, 0x61040001, 0, 0));
    }
    const sim::Adapter adapter(runtime, WithSystemRoutine(false));
    const sim::Device device(adapter);
    const auto words = commandsOf(device);
    EXPECT_EQ(words[1], 0x00101000u);
    const u64 window = BRIVO::ObjectFromHandle<BRIVO::Device>(device.Handle()).kernels.Window().base;
    const auto routine = runtime.kernel.addresses.Find(window + base::Load<u64>(&words[7]));
    ASSERT_TRUE(routine);
    EXPECT_STREQ(reinterpret_cast<const char*>(routine->memory), "the module's own routine");
}

TEST_F(DeviceTest, IsDestroyedEvenIfTheCompilerThrows) {
    sim::Runtime runtime;
    {
        const sim::Adapter adapter(runtime, WithSystemRoutine(false));
        const sim::Device device(adapter);
        sim::Compiler().onCall = [](unsigned) { throw std::runtime_error("at the end"); };
    }
    sim::Compiler().Reset();
    sim::ExpectClean(runtime);
    ExpectModulesClean();
}

TEST_F(DeviceTest, QueuesDestroyTheirContextBeforeWhatItUses) {
    sim::Runtime runtime;
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    {
        const sim::CommandQueue queue(device);
        runtime.ClearLog();
    }
    ASSERT_GT(runtime.CallCount("DestroyFence"), 0u);
    EXPECT_EQ(runtime.CallNames().front(), "DestroyContext");
}

TEST_F(DeviceTest, TheNewestOneHasTheTraceProviderUntilAnyIsDestroyed) {
    const auto registrations = [] {
        return platform::control::ControlTracing(BRIVO::TraceProviderGuid, platform::TraceControl::Enable);
    };
    sim::Runtime runtime;
    const sim::Adapter adapter(runtime);
    const sim::Device older(adapter, Version(ddi::Interface20));
    EXPECT_EQ(registrations(), 0u);
    const sim::Device first(adapter, Version(ddi::Interface30));
    {
        const sim::Device second(adapter);
        EXPECT_EQ(registrations(), 1u);
    }
    EXPECT_EQ(registrations(), 0u);
}

TEST(TraceProviderTest, KnowsTheSettingsOfTheSession) {
    using platform::TraceControl;
    const auto after = [](TraceControl control, u8 level, u64 keywords) {
        platform::control::ControlTracing(BRIVO::TraceProviderGuid, control, level, keywords);
        return BRIVO::CurrentTraceSession();
    };
    BRIVO::RegisterTraceProvider();
    EXPECT_EQ(after(TraceControl::Enable, 4, ~u64{0}), (BRIVO::TraceSession{true, 4, 0}));
    EXPECT_EQ(after(TraceControl::Enable, 5, 0x30), (BRIVO::TraceSession{true, 5, 0x30}));
    EXPECT_EQ(after(TraceControl::Disable, 0, 0x30), (BRIVO::TraceSession{false, 5, 0}));
    BRIVO::UnregisterTraceProvider();
}

TEST_F(DeviceTest, IsPassedToTheVideoModule) {
    sim::Runtime runtime;
    runtime.driverKey[u"DisableVp9Codec"] = 0x101;
    sim::FrontEnd frontEnd;
    const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::VideoRegistryPath, 1));
    const sim::Device device(adapter);
    const auto* context = reinterpret_cast<const siblings::VideoDeviceContext*>(device.Handle()->reserved[0]);
    ASSERT_NE(context, nullptr);
    EXPECT_EQ(context->device, device.Handle());
    EXPECT_EQ(context->runtimeDevice, device.RuntimeHandle());
    EXPECT_EQ(context->creation.device, device.Handle());
    EXPECT_EQ(context->kernelCallbacks[9], reinterpret_cast<void*>(runtime.kernelCallbacks.Escape));
    EXPECT_STREQ(context->registryPath, "System\\Display\\Video\\0000");
    EXPECT_THAT((std::array{context->withoutHevc, context->withoutVp9, context->withoutAv1}),
                ElementsAre(0, 1, 0));

    const sim::Device older(adapter, Version(ddi::Interface20));
    EXPECT_EQ(older.Handle()->reserved[0], 0u);
}

TEST_F(DeviceTest, TheVideoModuleMayCallTheNewestInterfaceOfTheAdapter) {
    constexpr std::size_t None = 6;
    const struct {
        u32 support;
        std::size_t table;
        u32 interface;
    } cases[] = {{0x840, 5, ddi::Interface80},  {0x7E0, 4, ddi::Interface70}, {0x200, 3, ddi::Interface60},
                 {0x100, 2, ddi::Interface50},  {0xE0, 1, ddi::Interface40},  {0x40, 0, ddi::Interface30},
                 {0x20, None, ddi::Interface30}};
    for (const auto& [support, table, interface] : cases) {
        SCOPED_TRACE(support);
        sim::Runtime runtime;
        const sim::Adapter adapter(runtime, sim::FrontEnd().With(sim::BlockWord::InterfaceSupport, support));
        const sim::Device device(adapter, Version(interface, 0));
        const siblings::DriverServices& services =
            *reinterpret_cast<const siblings::VideoDeviceContext*>(device.Handle()->reserved[0])
                 ->creation.services;
        for (std::size_t i = 0; i < None; ++i) EXPECT_EQ(services.deviceCoreTables[i] != nullptr, i == table);
        for (u32 i = 0; table != None && i < device.core.Size() / sizeof(void*); ++i)
            EXPECT_EQ(services.deviceCoreTables[table][i], device.core.At(i)) << i;

        const BRIVO::HandleRecord empty{};
        for (const auto objectOfHandle : services.ObjectOfHandle) {
            EXPECT_EQ(objectOfHandle(device.Handle()), static_cast<u8*>(device.Handle()->object) + 16);
            EXPECT_EQ(objectOfHandle(&empty), nullptr);
            EXPECT_EQ(objectOfHandle(nullptr), nullptr);
        }
    }
}

TEST_F(DeviceTest, VideoTablesComeFromTheirModule) {
    sim::Runtime runtime;
    std::vector<u32> types;
    sim::Video().fillTable = [&](u32 type, void*, std::size_t) {
        types.push_back(type);
        return type == 11 ? E_FAIL : S_OK;
    };
    std::array<void*, 4> table{};
    const auto fill = [&table](const sim::Adapter& adapter, u32 type) {
        return adapter.Call(&ddi::AdapterTable::FillDdiTable, type, table.data(), sizeof table, 0u, u64{0});
    };
    {
        const sim::Adapter adapter(runtime);
        const sim::Device older(adapter, Version(ddi::Interface20));
        EXPECT_EQ(fill(adapter, 4), E_INVALIDARG);
        const sim::Device device(adapter, Version(ddi::Interface30, 4));
        for (const u32 type : {4, 12, 17, 21, 22}) EXPECT_EQ(fill(adapter, type), S_OK);
        EXPECT_EQ(fill(adapter, 11), E_INVALIDARG);
        EXPECT_EQ(fill(adapter, 18), E_INVALIDARG);
        EXPECT_THAT(types, ElementsAre(4, 12, 17, 21, 22, 11));
        EXPECT_EQ(sim::Video().ddiVersion, 0x000C001E00040000u);
        EXPECT_EQ(sim::Video().deviceCoreSize, 736u);
    }
    types.clear();
    sim::FrontEnd frontEnd;
    const sim::Adapter withoutVideo(runtime, frontEnd.With(sim::Switch::VideoOff));
    const sim::Device device(withoutVideo);
    EXPECT_EQ(fill(withoutVideo, 4), S_OK);
    EXPECT_THAT(types, IsEmpty());
    EXPECT_EQ(table[0], nullptr);
}

TEST(DeviceThreads, CreateAndDestroyDevicesOfOneAdapter) {
    const sim::Machine machine;
    sim::Runtime runtime;
    const sim::Adapter adapter(runtime, WithSystemRoutine(false));
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&adapter] {
            for (int round = 0; round < 8; ++round) {
                const sim::Device device(adapter);
                EXPECT_TRUE(device.IsCreated());
            }
        });
    }
}

}  // namespace
