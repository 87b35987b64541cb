#include "sim/command_list.h"
#include "sim/modules/instrumentation_control.h"
#include "sim/modules/performance_control.h"
#include "sim/modules/performance_slots.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using BRIVO::HandleRecord;
using siblings::PerformanceCommand;
using testing::ElementsAre;

// Calls the driver as a performance tool does.
class PerformanceTest : public sim::SimulatorTest {
  protected:
    PerformanceTest() {
        sim::Counters() = {};
        sim::Discovery() = {};
        frontEnd.With(sim::Switch::PerformanceModules);
    }
    ~PerformanceTest() override {
        EXPECT_EQ(sim::Counters().contexts, 0);
        EXPECT_EQ(sim::Counters().queries, 0);
    }

    template <class... Parameters>
    static HRESULT CallDevice(tool::DeviceSlot<HRESULT(Parameters...)> slot,
                              std::type_identity_t<Parameters>... arguments) {
        const siblings::PerformanceInterfaceBlock& offered = *sim::Discovery().interface;
        return tool::Call(offered.deviceCalls, slot, offered.device, arguments...);
    }
    static void Enable() {
        const u64 toolContext = 0x55;
        ASSERT_EQ(CallDevice(tool::Enable, &toolContext), S_OK);
    }
    static HandleRecord* CreateQueries(u32 count) {
        siblings::PerformanceQueryRequest request{.count = count};
        EXPECT_EQ(CallDevice(tool::CreateQueries, &request), S_OK);
        return request.queries;
    }

    sim::FrontEnd frontEnd;
};

TEST_F(PerformanceTest, IsOffUnlessTheFrontEndAllowsIt) {
    const sim::Adapter adapter(runtime);
    const sim::Device device(adapter);
    EXPECT_EQ(sim::Counters().contexts, 0);
    EXPECT_EQ(sim::Discovery().interface, nullptr);
}

TEST_F(PerformanceTest, WaitsForATool) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    EXPECT_EQ(sim::Discovery().interface->device, device.Handle());
    siblings::PerformanceQueryRequest request{};
    EXPECT_EQ(CallDevice(tool::CreateQueries, &request), E_ACCESSDENIED);
    Enable();
    EXPECT_EQ(CallDevice(tool::CreateQueries, nullptr), E_INVALIDARG);
    EXPECT_EQ(CallDevice(tool::SetValue, nullptr), E_INVALIDARG);
    request.kind = 1;
    EXPECT_EQ(CallDevice(tool::CreateQueries, &request), E_INVALIDARG);
}

TEST_F(PerformanceTest, GetsItsOwnClassesForTheGpus) {
    for (const auto& [family, deviceClass] : std::map<u32, u64>{{12, 1}, {15, 4}, {16, 4}, {17, 0}}) {
        const sim::Adapter adapter(runtime, frontEnd.With(sim::BlockWord::ProductFamily, family));
        const sim::Device device(adapter);
        EXPECT_EQ(sim::Counters().versionAndClass, deviceClass << 32 | 4) << family;
    }
}

TEST_F(PerformanceTest, ReportsParameters) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    siblings::PerformanceParameter parameter{};
    EXPECT_EQ(CallDevice(tool::GetParameter, 0u, &parameter), S_OK);
    EXPECT_EQ(parameter.value, 256u);
    EXPECT_EQ(CallDevice(tool::GetParameter, 4u, &parameter), S_OK);
    EXPECT_EQ(parameter.type, 3u);
    EXPECT_EQ(parameter.value, 1u);
    EXPECT_EQ(CallDevice(tool::GetParameter, 9u, &parameter), E_INVALIDARG);
    EXPECT_EQ(CallDevice(tool::CheckNothing, 0, 1), S_OK);
    EXPECT_EQ(CallDevice(tool::CheckNothing, 1, 0), E_INVALIDARG);
}

TEST_F(PerformanceTest, QueriesRunInListsAndBundles) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    HandleRecord* queries = CreateQueries(4);
    const sim::CommandQueue queue(device);
    const sim::CommandAllocator allocator(device);
    const sim::CommandPool pool(device, allocator);
    const sim::CommandList list(device, pool);
    const void* listCalls = sim::Discovery().interface->listCalls;

    siblings::PerformanceMarker marker{.kind = 0, .value = 0x1234};
    tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), &marker);
    for (const u32 index : {1u, 3u})
        tool::Call(listCalls, tool::BeginIhvQuery, list.Handle(), queries, &index);
    EXPECT_EQ(sim::Counters().last.query.marker, 0x1234u);
    const sim::CommandList bundle(device, pool, ddi::CommandListType::Bundle);
    u32 keptIndex = 3;
    tool::Call(sim::Discovery().interface->bundleCalls, tool::EndIhvQuery, bundle.Handle(), queries,
               &keptIndex);
    keptIndex = 0;
    bundle.Close();
    list.Call(slot::ExecuteBundle, bundle.Handle());
    EXPECT_THAT(list.TakeErrors(), testing::IsEmpty());
    const u32 tooMany = 4;
    tool::Call(listCalls, tool::EndIhvQuery, list.Handle(), queries, &tooMany);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG));
    list.Close();
    queue.Execute({&list});

    const siblings::PerformanceReadRequest request{.size = 4 * 16 + 2, .stride = 16};
    EXPECT_EQ(CallDevice(tool::ReadQueries, queries, &request), S_OK);
    EXPECT_EQ(sim::Counters().last.query.index, 2u);
    const u64* results = reinterpret_cast<const u64*>(sim::Counters().last.query.memory.cpuAddress);
    EXPECT_THAT(std::vector(results, results + 4), ElementsAre(0, 1, 0, 2));
    EXPECT_EQ(CallDevice(tool::DestroyQueries, queries, u64{0}), S_OK);
}

TEST_F(PerformanceTest, ToolsMayCleanUpWhenTheirDeviceIsDestroyed) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    static HandleRecord* queries;
    queries = CreateQueries(4);
    siblings::PerformanceNotification* cleanUp = [](const siblings::PerformanceObject*, u32) {
        EXPECT_EQ(CallDevice(tool::DestroyQueries, queries, u64{0}), S_OK);
    };
    const siblings::PerformanceValueRequest callback{4, reinterpret_cast<u64>(cleanUp)};
    EXPECT_EQ(CallDevice(tool::SetValue, &callback), S_OK);
}

TEST_F(PerformanceTest, ToolsAreRefusedAfterTheyWereNotifiedOfTheDestruction) {
    static HRESULT answer;
    answer = S_OK;
    const sim::InstrumentationTool laterTool;
    laterTool->entries.DeviceDestroyed = [](void*) { answer = CallDevice(tool::CheckNothing, 0, 1); };
    const sim::Adapter adapter(runtime, frontEnd);
    {
        const sim::Device device(adapter);
        Enable();
    }
    EXPECT_EQ(answer, E_ACCESSDENIED);
}

TEST_F(PerformanceTest, TheModuleKnowsAllQueriesThatAreNotDisabled) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    for (const auto& [isDisabled, count] : {std::pair(0u, 4u), {0, 0}, {1, 4}}) {
        siblings::PerformanceQueryRequest request{.isDisabled = isDisabled, .count = count};
        ASSERT_EQ(CallDevice(tool::CreateQueries, &request), S_OK);
        EXPECT_EQ(sim::Counters().queries, isDisabled ? 0 : 1);
        EXPECT_THAT(static_cast<siblings::PerformanceQueryHandle*>(request.queries)->rest, testing::Each(0));
        EXPECT_EQ(CallDevice(tool::DestroyQueries, request.queries, u64{0}), S_OK);
        EXPECT_EQ(sim::Counters().queries, 0);
    }
}

TEST_F(PerformanceTest, BundlesKeepTheirArguments) {
    const sim::Application app(runtime, frontEnd);
    Enable();
    HandleRecord *source = CreateQueries(1), *destination = CreateQueries(1);
    const auto replay = [&](auto entry, auto argument) {
        const sim::CommandList list(app.device, app.pool);
        const sim::CommandList bundle(app.device, app.pool, ddi::CommandListType::Bundle);
        tool::Call(sim::Discovery().interface->bundleCalls, entry, bundle.Handle(), &argument);
        argument = {};
        bundle.Close();
        list.Call(slot::ExecuteBundle, bundle.Handle());
        list.Close();
        EXPECT_THAT(list.TakeErrors(), testing::IsEmpty());
        return sim::Counters().last;
    };
    EXPECT_EQ(replay(tool::SetIhvMarker, siblings::PerformanceMarker{.kind = 1, .data = {0x80}}).marker,
              0x80u);
    EXPECT_EQ(replay(tool::SetIhvOverrideData, siblings::PerformanceOverride{31, 5}).kind,
              PerformanceCommand::Override);
    const PerformanceCommand copy =
        replay(tool::CopyIhvQueryHeapData, siblings::PerformanceCopy{source, destination, {7, 8, 9}});
    EXPECT_EQ(copy.kind, PerformanceCommand::CopyQueries);
    EXPECT_THAT((std::array{copy.copy.sourceRegistration, copy.copy.destinationRegistration}),
                ElementsAre(1, 2));
    EXPECT_THAT(copy.copy.arguments, ElementsAre(7, 8, 9));
    for (HandleRecord* queries : {source, destination})
        EXPECT_EQ(CallDevice(tool::DestroyQueries, queries, u64{0}), S_OK);
}

TEST_F(PerformanceTest, MarkersLoseTheirLowBits) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    const sim::CommandAllocator allocator(device);
    const sim::CommandPool pool(device, allocator);
    const sim::CommandList list(device, pool);
    const void* listCalls = sim::Discovery().interface->listCalls;
    siblings::PerformanceMarker marker{.kind = 1, .data = {0x1FF}};
    tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), &marker);
    EXPECT_EQ(sim::Counters().last.marker, 0x180u);

    marker = {.kind = 2, .data = {1, 4, 3, 4, 5, 0x27F}};
    tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), &marker);
    EXPECT_EQ(sim::Counters().last.engine, PerformanceCommand::Compute);
    EXPECT_THAT(sim::Counters().last.markerData.bytes, ElementsAre(1, 4, 3, 4, 5));
    EXPECT_EQ(sim::Counters().last.markerData.value, 0x200u);

    sim::Counters().refusesCommands = true;
    tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), &marker);
    marker.kind = 3;
    tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), &marker);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_FAIL, E_INVALIDARG));
    list.Close();
}

TEST_F(PerformanceTest, MarkersLeaveThePipelineAsItIs) {
    const sim::Application app(runtime, frontEnd);
    Enable();
    const sim::CommandList list(app.device, app.pool);
    const void* listCalls = sim::Discovery().interface->listCalls;
    const siblings::PerformanceMarker forCompute{.kind = 2, .data = {0, 4}}, plain{.kind = 1},
        data{.kind = 2};
    const siblings::PerformanceOverride change{.kind = 31};
    for (const auto* marker : {&forCompute, &plain, &forCompute, &data, &forCompute}) {
        tool::Call(listCalls, tool::SetIhvMarker, list.Handle(), marker);
        tool::Call(listCalls, tool::SetIhvOverrideData, list.Handle(), &change);
    }
    list.Close();
    runtime.kernel.gpu.ClearLog();
    EXPECT_THAT(app.Execute({&list}), testing::IsEmpty());
    std::vector<u32> pipelines;
    for (const auto& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdPipelineSelect") pipelines.push_back((*command)[0] & 3);
    }
    EXPECT_THAT(pipelines, ElementsAre(2, 0)) << "compute for the first marker, 3D for the next list";
}

TEST_F(PerformanceTest, ToolsAreNotifiedOfListsAndOfTheDestruction) {
    static std::vector<std::pair<char, const HandleRecord*>> notifications;
    notifications.clear();
    siblings::PerformanceNotification* const notify[] = {
        [](const siblings::PerformanceObject* object, u32 type) {
            notifications.emplace_back(static_cast<char>('0' + type), object->handle);
            throw std::runtime_error("a fault of the tool");
        },
        [](const siblings::PerformanceObject* object, u32) {
            notifications.emplace_back('-', object->handle);
            throw std::runtime_error("another one");
        }};
    const sim::Adapter adapter(runtime, frontEnd);
    const HandleRecord *handles[2], *ofDevice;
    u64 runtimeDevice = 0;
    {
        const sim::Device device(adapter);
        Enable();
        const siblings::PerformanceValueRequest callbacks[] = {{2, reinterpret_cast<u64>(notify[0])},
                                                               {4, reinterpret_cast<u64>(notify[1])}};
        for (const auto& callback : callbacks) EXPECT_EQ(CallDevice(tool::SetValue, &callback), S_OK);
        const sim::CommandAllocator allocator(device);
        const sim::CommandPool pool(device, allocator);
        const sim::CommandList list(device, pool), bundle(device, pool, ddi::CommandListType::Bundle);
        handles[0] = list.Handle();
        handles[1] = bundle.Handle();
        ofDevice = device.Handle();
        runtimeDevice = device.RuntimeHandle();
    }
    EXPECT_THAT(runtime.TakeErrors(runtimeDevice), testing::IsEmpty());
    EXPECT_THAT(notifications, ElementsAre(std::pair('0', handles[0]), std::pair('1', handles[1]),
                                           std::pair('-', handles[1]), std::pair('-', handles[0]),
                                           std::pair('-', ofDevice)));
}

TEST_F(PerformanceTest, ToolsFollowQueues) {
    const sim::Adapter adapter(runtime, frontEnd);
    const sim::Device device(adapter);
    Enable();
    static std::vector<const HandleRecord*> created;
    created.clear();
    siblings::PerformanceNotification* notify = [](const siblings::PerformanceObject* object, u32) {
        EXPECT_EQ(object->context, 0x55u);
        created.push_back(object->handle);
    };
    const siblings::PerformanceValueRequest callback{1, reinterpret_cast<u64>(notify)}, unknown{5, 0};
    EXPECT_EQ(CallDevice(tool::SetValue, &callback), S_OK);
    EXPECT_EQ(CallDevice(tool::SetValue, &unknown), E_INVALIDARG);

    const sim::CommandQueue queue(device);
    EXPECT_THAT(created, ElementsAre(queue.Handle()));
    const sim::CommandAllocator allocator(device);
    const sim::CommandPool pool(device, allocator);
    const sim::CommandList list(device, pool);
    list.Close();

    siblings::PerformanceHandleRequest request{};
    ASSERT_EQ(CallDevice(tool::CreateHandle, &request), S_OK);
    const void* queueCalls = sim::Discovery().interface->queueCalls;
    EXPECT_EQ(
        tool::Call(queueCalls, tool::SetCommandQueuePerformanceContext, queue.Handle(), &request.handle),
        S_OK);
    queue.Execute({&list});
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::IsEmpty());
    sim::Counters().refusesSubmissions = true;
    queue.Execute({&list});
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), ElementsAre(E_FAIL));
    BRIVO::HandleRecord* const noList = nullptr;
    queue.Call(slot::ExecuteCommandLists, 1, &noList);
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), ElementsAre(E_INVALIDARG))
        << "the tool is not called";

    EXPECT_EQ(CallDevice(tool::DestroyHandle, &request.handle), S_OK);
    EXPECT_EQ(CallDevice(tool::DestroyHandle, &request.handle), S_OK) << "it is destroyed already";
    queue.Execute({&list});
    EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), testing::IsEmpty());
}

}  // namespace
