#include <array>
#include <thread>

#include "ddi/command_queue.h"
#include "gpu/commands/streamer.h"
#include "sim/pipelines.h"
#include "sim/resource.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using Recording = sim::ApplicationTest;
using RecordingInOlderInterfaces = sim::SimulatorTest;
using RecordingThreads = sim::ApplicationTest;

TEST_F(Recording, ReportsErrorsForTheList) {
    const sim::CommandList list = NewList();
    const auto reset = [&](const BRIVO::HandleRecord* pool) {
        const ddi::ResetCommandListArguments arguments{.pool = pool};
        list.Call(slot::ResetCommandList, &arguments);
        return list.TakeErrors();
    };
    EXPECT_THAT(reset(nullptr), ElementsAre(E_INVALIDARG));
    list.WriteImmediate(app->buffer.Address(), 1);
    EXPECT_THAT(list.TakeErrors(), IsEmpty()) << "the list is still open";
    list.Close();
    EXPECT_THAT(list.TakeErrors(), IsEmpty());
    list.WriteImmediate(app->buffer.Address(), 2);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG)) << "it is closed";
    list.Call(slot::SetPipelineState1, nullptr);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG)) << "no state object";

    app->device.Entry(slot::CloseCommandList)(nullptr);
    EXPECT_THAT(runtime.TakeErrors(app->device.RuntimeHandle()), IsEmpty())
        << "there is no list to report it for";
}

TEST_F(Recording, WritesInTheOrderOfTheStream) {
    const sim::CommandList list = NewList();
    const u64 address = app->buffer.Address();
    const ddi::ImmediateWrite writes[] = {{address, 1}, {0x80, 2}, {address + 4, 3}, {address, 4}};
    using Mode = ddi::ImmediateWriteMode;
    const Mode modes[] = {Mode::Default, Mode::Default, Mode::MarkerOut, Mode::MarkerIn};
    list.Call(slot::WriteBufferImmediate, 4, writes, modes);
    list.Call(slot::WriteBufferImmediate, 1, nullptr, nullptr);
    Run(list);
    EXPECT_THAT((app->buffer.At<std::array<u32, 3>>()), ElementsAre(4, 3, 0));
}

TEST_F(Recording, CopiesValuesAsAWhole) {
    const sim::Resource resource(app->device, sim::DescribeBuffer(4096), sim::UploadMemory);
    auto& values = *static_cast<std::array<u64, 4>*>(resource.Map());
    constexpr u64 Value = 0x1122334455667788;
    values = {Value, 0, 0, 0};
    const sim::CommandList list = NewList();
    const auto copy = [&](u64 to, u64 from, u64 size) {
        list.Call(slot::AtomicCopyBuffer, {resource.Handle(), to}, {resource.Handle(), from}, size);
    };
    copy(8, 4, 4);
    copy(16, 0, 8);
    copy(24, 0, 2);
    Run(list);
    EXPECT_THAT(values, ElementsAre(Value, 0x11223344, Value, 0));

    const sim::CommandList other = NewList();
    other.Call(slot::AtomicCopyBuffer, {resource.Handle(), 0}, {}, 4);
    EXPECT_THAT(other.TakeErrors(), ElementsAre(E_INVALIDARG));
    resource.Unmap();
}

TEST_F(Recording, OfBundlesCopiesTheArraysOfTheCaller) {
    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle);
    std::vector<ddi::ImmediateWrite> writes = {{app->buffer.Address(), 1}, {app->buffer.Address() + 4, 2}};
    bundle.Call(slot::WriteBufferImmediate, 2, writes.data(), nullptr);
    writes.assign(2, {app->buffer.Address(), 0xBAD});
    bundle.WriteImmediate(app->buffer.Address() + 8, 3);
    bundle.Close();

    const auto replay = [&] {
        app->buffer.At<std::array<u32, 3>>() = {};
        const sim::CommandList list = NewList();
        list.Call(slot::ExecuteBundle, bundle.Handle());
        Run(list);
        return app->buffer.At<std::array<u32, 3>>();
    };
    EXPECT_THAT(replay(), ElementsAre(1, 2, 3));
    EXPECT_THAT(replay(), ElementsAre(1, 2, 3));
    bundle.Reset(app->pool);
    EXPECT_THAT(replay(), ElementsAre(0, 0, 0));

    EXPECT_THAT(app->Execute({&bundle}), ElementsAre(E_INVALIDARG)) << "queues run lists only";
    const sim::CommandList list = NewList();
    list.Call(slot::ExecuteBundle, list.Handle());
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG)) << "a list is no bundle";
}

TEST_F(Recording, EndsWithTheStandardSamplePositions) {
    const auto patternAfter = [&](u32 samples, std::vector<ddi::SamplePosition> positions, bool restore) {
        const sim::CommandList list = NewList();
        list.Call(slot::SetSamplePositions, samples, 1, positions.data());
        list.WriteImmediate(app->buffer.Address(), 1);
        if (restore) list.Call(slot::SetSamplePositions, 0, 0, nullptr);
        runtime.kernel.gpu.ClearLog();
        Run(list);
        std::vector<std::vector<u32>> patterns;
        for (const auto& command : runtime.kernel.gpu.commands) {
            if (command->Name() == "CmdSamplePattern")
                patterns.emplace_back(command->dwords.begin() + 1, command->dwords.end());
        }
        EXPECT_EQ(patterns.size(), 2u);
        EXPECT_THAT(patterns.back(), ElementsAre(0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408, 0xF1BF173D,
                                                 0x53D97B95, 0xAE2AE662, 0x008844CC));
        return patterns.front();
    };
    constexpr u32 Center = 0x88888888;
    EXPECT_THAT(patternAfter(1, {{-8, 7}}, false),
                ElementsAre(Center, Center, Center, Center, Center, Center, Center, 0x000F8888));
    EXPECT_THAT(patternAfter(4, {{-8, 7}, {-7, 0}, {0, 0}, {7, -8}}, true),
                ElementsAre(Center, Center, Center, Center, Center, Center, 0xF088180F, 0x00888888));
    EXPECT_THAT(
        patternAfter(8, {{-8, -8}, {-8, -7}, {-8, -6}, {-8, -5}, {0, 0}, {0, 0}, {0, 0}, {7, 7}}, false),
        ElementsAre(Center, Center, Center, Center, 0xFF888888, 0x03020100, Center, 0x00888888));
    EXPECT_THAT(patternAfter(2, {{-8, 7}, {7, -8}}, false),
                ElementsAre(Center, Center, Center, Center, Center, Center, Center, 0x0088F00F));
    std::vector<ddi::SamplePosition> column;
    for (i8 y = -8; y < 8; ++y) column.push_back({-8, y});
    EXPECT_THAT(patternAfter(16, column, false), ElementsAre(0x03020100, 0x07060504, 0x0B0A0908, 0x0F0E0D0C,
                                                             Center, Center, Center, 0x00888888));

    const sim::CommandList list = NewList();
    list.Call(slot::SetSamplePositions, 3, 1, column.data());
    Run(list);
    EXPECT_THAT(CommandsNamed("CmdSamplePattern"), testing::IsEmpty()) << "no texture has three samples";
}

TEST_F(Recording, EndsWithTheStandardSamplePositionsAlsoAfterOtherWork) {
    const ddi::SamplePosition position{-8, 7};
    const sim::CommandList list = NewList();
    list.Close();
    const ddi::ResetCommandListArguments reset{.pool = app->pool.Handle(), .listFlags = 1};
    list.Call(slot::ResetCommandList, &reset);
    list.Call(slot::DispatchRays, nullptr);
    list.Call(slot::SetSamplePositions, 1, 1, &position);
    Run(list);
    u32 last = 0;
    for (const auto& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdSamplePattern") last = (*command)[8];
    }
    EXPECT_EQ(last, 0x008844CCu);
}

TEST_F(Recording, EndsWithTheStandardSamplePositionsThatWereSetAfterOtherWork) {
    const ddi::SamplePosition position{-8, 7};
    const sim::CommandList list = NewList();
    list.Call(slot::SetSamplePositions, 1, 1, &position);
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Call(slot::DispatchRays, nullptr);
    list.Call(slot::SetSamplePositions, 0, 0, nullptr);
    Run(list);
    EXPECT_EQ((*CommandsNamed("CmdSamplePattern").back())[8], 0x008844CCu);
}

TEST_F(Recording, RestoresTheSamplePositionsBeforeItClosesItsComputeWork) {
    const ddi::SamplePosition position{-8, 7};
    const sim::RootSignature signature(app->device, {});
    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState pipeline(app->device, signature, shader);
    const sim::CommandList list = NewList();
    list.Call(slot::SetSamplePositions, 1, 1, &position);
    list.Call(slot::SetPipelineState, pipeline.Handle());
    list.Call(slot::Dispatch, 1, 1, 1);
    std::vector<std::string> names;
    for (const auto& command : Run(list).commands) {
        const std::string name(command->Name());
        if (name == "CmdSamplePattern" || name == "CmdComputeFrontEnd") names.push_back(name);
    }
    EXPECT_THAT(std::span(names).last(2), testing::ElementsAre("CmdSamplePattern", "CmdComputeFrontEnd"));
}

TEST_F(Recording, TakesItsMemoryFromTheAllocatorOfTheLastReset) {
    std::optional<sim::CommandAllocator> first(std::in_place, app->device);
    const sim::CommandList list(app->device, sim::CommandPool(app->device, *first));
    list.Close();
    list.Reset(app->pool);
    list.WriteImmediate(app->buffer.Address(), 1);
    first.reset();
    Run(list);
    EXPECT_EQ(app->buffer.At<u32>(), 1u);
}

TEST_F(Recording, EndsWhenItsAllocatorIsDestroyed) {
    std::optional<sim::CommandAllocator> allocator(std::in_place, app->device);
    const sim::CommandPool pool(app->device, *allocator);
    const sim::CommandList list(app->device, pool), other(app->device, pool);
    list.WriteImmediate(app->buffer.Address(), 1);
    allocator.reset();
    list.WriteImmediate(app->buffer.Address(), 2);
    EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG)) << "it is closed";
    EXPECT_THAT(app->Execute({&list, &other}), IsEmpty());
    EXPECT_EQ(app->buffer.At<u32>(), 0u);
}

TEST_F(Recording, CallsWithoutWorkAcceptBundles) {
    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle);
    BRIVO::HandleRecord session{};
    app->device.Entry(slot::NoOpTable20Entry0)(bundle.Handle(), 1);
    app->device.Entry(slot::NoOpTable20Entry1)(bundle.Handle());
    app->device.Entry(slot::EnsureCommandBufferSelectedWithFlags)(bundle.Handle(), &session, 0);
    app->device.Entry(slot::EnsureCommandBufferSelected)(bundle.Handle(), &session);
    EXPECT_THAT(bundle.TakeErrors(), IsEmpty());
    app->device.Entry(slot::EnsureCommandBufferSelected)(bundle.Handle(), nullptr);
    EXPECT_THAT(bundle.TakeErrors(), ElementsAre(E_INVALIDARG));
}

TEST_F(Recording, CallsWithoutWorkWriteNothingUnlessABufferIsRequested) {
    const sim::DescriptorHeap heap(app->device, ddi::DescriptorHeapType::Views, 8);
    BRIVO::HandleRecord* const handle = heap.Handle();
    const sim::CommandList bundle = NewList(ddi::CommandListType::Bundle);
    bundle.Call(slot::SetDescriptorHeaps, 1, &handle);  // ignored: a bundle uses the heaps of the list
    bundle.Close();
    for (const bool asksForBuffer : {false, true}) {
        const sim::CommandList list = NewList();
        list.Close();
        const ddi::ResetCommandListArguments reset{.pool = app->pool.Handle()};
        list.Call(slot::ResetCommandList, &reset);  // without the calls that the runtime makes after it
        list.Call(slot::ExecuteBundle, bundle.Handle());
        list.Call(slot::BuildRaytracingAccelerationStructure, nullptr);
        list.Call(slot::CopyRaytracingAccelerationStructure, nullptr);
        BRIVO::HandleRecord session{};
        if (asksForBuffer) app->device.Entry(slot::EnsureCommandBufferSelected)(list.Handle(), &session);
        EXPECT_EQ(Run(list).commands.empty(), !asksForBuffer);
    }
    EXPECT_THAT(bundle.TakeErrors(), IsEmpty());
}

TEST_F(Recording, LeavesTheProtectedModeAtItsEnd) {
    const sim::CommandList list = NewList();
    for (const u64 session : {0, 5, 5, 0, 0, 6}) list.Call(slot::SetProtectedResourceSession, session);
    runtime.kernel.gpu.ClearLog();
    Run(list);
    const std::vector<u32> enter = {0x69042030, 0x7A000004, 0x00501000, 0x07000000, 0x69042010};
    const std::vector<u32> leave = {0x7A000004, 0x08101000};
    std::vector<u32> expected, headers;
    for (const auto* part : {&enter, &leave, &enter, &leave})
        expected.insert(expected.end(), part->begin(), part->end());
    for (const auto& command : runtime.kernel.gpu.commands) {
        if (command->Name() == "CmdRegisterWrite")
            headers.clear();  // drops the commands that every list begins with
        if (command->Name() == "CmdRegisterWrite" || command->Name() == "CmdBatchEnd") continue;
        headers.push_back((*command)[0]);
        if (command->Name() == "CmdPipeFlush") headers.push_back(command->Get(&BRIVO::CmdPipeFlush::flags));
    }
    EXPECT_EQ(headers, expected);
}

// Up to interface 30 lists are created open, and reset with allocators.
TEST_F(RecordingInOlderInterfaces, WorksTheSame) {
    using BRIVO::HandleRecord;
    const sim::Adapter adapter(runtime);
    const sim::Buffer buffer(runtime, 4096);
    for (const u64 interface : {ddi::Interface2, ddi::Interface10, ddi::Interface20, ddi::Interface30}) {
        SCOPED_TRACE(testing::Message() << std::hex << interface);
        const sim::Device device(adapter, {interface << 32 | 8 << 16});
        const u64 runtimeList = runtime.NewHandle(), runtimeQueue = runtime.NewHandle();
        const sim::PrivateMemory allocator, list, queue;

        const ddi::OlderCreateCommandAllocatorArguments forAllocator{allocator.Handle(), {}};
        const ddi::OlderCreateCommandListArguments forList{
            list.Handle(), runtimeList, allocator.Handle(), {}};
        const ddi::OlderCreateCommandQueueArguments forQueue{queue.Handle(), runtimeQueue, 0};
        const ddi::CreateCommandQueueArguments forNewerQueue{};
        ASSERT_EQ(device.Call(slot::OlderCreateCommandAllocator, &forAllocator), S_OK);
        ASSERT_EQ(device.Call(slot::OlderCreateCommandList, &forList), S_OK);
        ASSERT_EQ(interface <= ddi::Interface10
                      ? device.Call(slot::OlderCreateCommandQueue, &forQueue)
                      : device.Call(slot::CreateCommandQueue, &forNewerQueue, queue.Handle(), runtimeQueue),
                  S_OK);
        EXPECT_EQ(runtime.CommandListTable(runtimeList), device.commandListTable);

        HandleRecord* const lists[] = {list.Handle()};
        const ddi::OlderResetCommandListArguments reset{.allocator = allocator.Handle()};
        for (u32 value = 1; value <= 2; ++value) {
            const ddi::ImmediateWrite write{buffer.Address(), value};
            const bool canWrite =
                device.commandList.Size() > slot::WriteBufferImmediate.number * sizeof(void*);
            if (canWrite) device.Entry(slot::WriteBufferImmediate)(list.Handle(), 1, &write, nullptr);
            device.Entry(slot::CloseCommandList)(list.Handle());
            device.Entry(slot::ExecuteCommandLists)(queue.Handle(), 1, lists);
            EXPECT_EQ(buffer.At<u32>(), canWrite ? value : 0);
            device.Entry(slot::OlderResetCommandAllocator)(allocator.Handle());
            device.Entry(slot::OlderResetCommandList)(list.Handle(), &reset);
        }
        EXPECT_THAT(runtime.TakeErrors(runtimeList), IsEmpty());
        EXPECT_THAT(runtime.TakeErrors(device.RuntimeHandle()), IsEmpty());

        device.Call(slot::DestroyCommandList, list.Handle());
        device.Call(slot::DestroyCommandAllocator, allocator.Handle());
        device.Call(slot::DestroyCommandQueue, queue.Handle());
    }
    EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
}

TEST_F(RecordingThreads, DoNotDisturbEachOther) {
    constexpr u32 Threads = 8, Writes = 4000, Frames = 3;
    std::vector<std::thread> threads;
    for (u32 thread = 0; thread < Threads; ++thread) {
        threads.emplace_back([&, thread] {
            const u64 address = app->buffer.Address() + u64{thread} * Writes * 4;
            sim::CommandAllocator allocator(app->device);
            const sim::CommandPool pool(app->device, allocator);
            const sim::CommandQueue queue(app->device);
            const sim::CommandList list(app->device, pool);
            for (u32 frame = 1; frame <= Frames; ++frame) {
                for (u32 i = 0; i < Writes; ++i) list.WriteImmediate(address + 4 * i, frame * i);
                list.Close();
                queue.Execute({&list});
                allocator.Reset();
                list.Reset(pool);
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    u32 right = 0;
    for (u32 i = 0; i < Threads * Writes; ++i) right += app->buffer.At<u32>(4 * i) == Frames * (i % Writes);
    EXPECT_EQ(right, Threads * Writes);
    EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
}

}  // namespace
