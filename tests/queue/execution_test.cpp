#include "platform/process.h"
#include "sim/resource.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class Execution : public sim::ApplicationTest {
  protected:
    void ExpectNoErrors(const sim::CommandList& list) {
        EXPECT_THAT(list.TakeErrors(), IsEmpty());
        EXPECT_THAT(Errors(), IsEmpty());
        EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
    }
    // Records writes of n values, each its own index, and closes the list.
    void RecordWrites(const sim::CommandList& list, u32 n) const {
        for (u32 i = 0; i < n; ++i) list.WriteImmediate(app->buffer.Address() + 4 * i, i);
        list.Close();
    }
    u32 CountWrites(u32 n) const {
        u32 right = 0;
        for (u32 i = 0; i < n; ++i) right += app->buffer.At<u32>(4 * i) == i;
        return right;
    }
};

TEST_F(Execution, RunsListsInOrderAndEachAloneAfterwards) {
    sim::CommandList first(app->device, app->pool), second(app->device, app->pool),
        empty(app->device, app->pool), third(app->device, app->pool);
    const u64 address = app->buffer.Address();
    u32 value = 0;
    for (const sim::CommandList* list : {&first, &second, &third}) {
        list->WriteImmediate(address, ++value);  // the last one wins
        list->WriteImmediate(address + 4 * value, value);
        list->Close();
    }
    empty.Close();

    runtime.ClearLog();
    app->queue.Execute({&first, &second, &empty, &third});
    EXPECT_EQ(runtime.CallNames(), std::vector<std::string>{"Submit"});
    EXPECT_EQ(app->buffer.At<u32>(), 3u);
    EXPECT_THAT((app->buffer.At<std::array<u32, 3>>(4)), ElementsAre(1, 2, 3));

    const auto valueAfter = [&](std::initializer_list<const sim::CommandList*> lists) {
        app->queue.Execute(lists);
        return app->buffer.At<u32>();
    };
    EXPECT_EQ(valueAfter({&second}), 2u);
    EXPECT_EQ(valueAfter({&first}), 1u);
    EXPECT_EQ(valueAfter({&third, &second}), 2u);
    EXPECT_EQ(valueAfter({&empty}), 2u);
    EXPECT_EQ(valueAfter({}), 2u);
    ExpectNoErrors(first);
}

TEST_F(Execution, RunsAListAsOftenAsItOccursInTheCall) {
    const sim::CommandList a = NewList(), b = NewList(), c = NewList();
    u32 name = 'A';
    for (const sim::CommandList* list : {&a, &b, &c}) {
        list->WriteImmediate(app->buffer.Address(), name++);
        list->Close();
    }
    const auto orderOf = [&](std::initializer_list<const sim::CommandList*> lists) {
        runtime.kernel.gpu.ClearLog();
        runtime.kernel.isGpuPaused = true;
        app->queue.Execute(lists);
        runtime.kernel.isGpuPaused = false;
        runtime.kernel.RunGpu();
        std::string order;
        for (const auto& write : CommandsNamed("CmdMemoryWrite")) order += static_cast<char>((*write)[3]);
        return order;
    };
    EXPECT_EQ(orderOf({&a, &a}), "AA");
    EXPECT_EQ(orderOf({&a, &b, &a, &c}), "ABAC");
    EXPECT_EQ(orderOf({&b, &c, &a, &a}), "BCAA");
    EXPECT_EQ(orderOf({&a, &b, &c, &b, &a, &c}), "ABCBAC");
    ExpectNoErrors(a);
}

TEST_F(Execution, RunsNothingOfACallWithAListThatIsOpen) {
    const sim::CommandList closed = NewList(), open = NewList();
    RecordWrites(closed, 10);
    EXPECT_THAT(app->Execute({&closed, &open}), ElementsAre(E_INVALIDARG));
    EXPECT_EQ(app->buffer.At<u32>(4), 0u);
}

TEST_F(Execution, OfAListThatIsStillQueuedIsDetected) {
    const sim::CommandList a = NewList(), b = NewList();
    RecordWrites(a, 1);
    RecordWrites(b, 1);
    runtime.kernel.isGpuPaused = true;
    app->queue.Execute({&a});
    app->queue.Execute({&a, &b});
    runtime.kernel.isGpuPaused = false;
    runtime.kernel.RunGpu();
    EXPECT_THAT(runtime.TakeProblems(), ElementsAre(testing::HasSubstr("changed while it waited")));
}

TEST_F(Execution, WorksInEveryKindOfSystem) {
    const std::pair<const char*, sim::FrontEnd> systems[] = {
        {"ordinary contexts", {}},
        {"hardware queues", sim::FrontEnd().With(sim::Switch::HardwareQueues)},
        {"addresses of the process", sim::FrontEnd().ShareAddresses()},
        {"memory for interrupted work", sim::FrontEnd().With(sim::Switch::SystemRoutine)},
        {"other binding tables", sim::FrontEnd()
                                     .With(sim::Switch::ConstantsNeedBindingTableCommand)
                                     .With(sim::Switch::FrontEndStateOnSelect)},
    };
    for (const auto& [name, frontEnd] : systems) {
        SCOPED_TRACE(name);
        StartOn(frontEnd);
        const sim::CommandList list = NewList();
        list.WriteImmediate(app->buffer.Address(), 1);
        list.Close();
        app->queue.Execute({&list});
        EXPECT_EQ(app->buffer.At<u32>(), 1u);
        ExpectNoErrors(list);
    }
}

TEST_F(Execution, ReachesSharedMemoryAsLongAsOneDeviceHasIt) {
    StartOn(sim::FrontEnd().ShareAddresses());
    for (const bool isOriginalLeft : {false, true}) {
        sim::Resource original(app->device, sim::DescribeBuffer(4096)), opened(app->device, original);
        (isOriginalLeft ? opened : original).Destroy();
        const u64 address = (isOriginalLeft ? original : opened).GpuAddress();
        const sim::CommandList list = NewList();
        list.WriteImmediate(address, 7);
        Run(list);
        EXPECT_EQ(Load<u32>(address), 7u);
    }
}

std::vector<u32> WordsOf(const std::vector<u8>& bytes) {
    std::vector<u32> words(bytes.size() / 4);
    std::memcpy(words.data(), bytes.data(), bytes.size());
    return words;
}

TEST_F(Execution, TellsTheKernelModeDriverWhatItRuns) {
    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    app->queue.Execute({&list});

    std::vector<u32> ofBatch(46), ofContext(24);
    ofBatch[0] = 0x70849;
    ofBatch[2] = 4;
    ofBatch[7] = 8192;
    EXPECT_EQ(WordsOf(runtime.PrivateData("Submit").back()), ofBatch);

    std::vector<u32> context = WordsOf(runtime.PrivateData("CreateContext").back());
    EXPECT_NE(std::exchange(context[0], 0) | std::exchange(context[1], 0), 0u) << "memory for the engine";
    ofContext[2] = ofContext[9] = ofContext[10] = 1;
    ofContext[3] = platform::ProcessId();
    ofContext[21] = 7;
    EXPECT_EQ(context, ofContext);
}

TEST_F(Execution, CountsProgressOfHardwareQueues) {
    StartOn(sim::FrontEnd().With(sim::Switch::HardwareQueues));
    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    app->queue.Execute({&list});
    app->queue.Execute({&list});
    std::vector<u64> values;
    for (const auto& batch : runtime.ArgumentsOf<ddi::HardwareSubmitArguments>("HardwareSubmit"))
        values.push_back(batch.progressValue);
    EXPECT_THAT(values, ElementsAre(1, 2, 3)) << "the first batch sets the queue's initial state";
}

TEST_F(Execution, StaysInOrderWithTheRuntimesFences) {
    const u64 context = runtime.ArgumentsOf<ddi::CreateContextArguments>("CreateContext")[0].context;
    const u64 device = app->device.RuntimeHandle(), one = 1, two = 2;
    ddi::CreateFenceArguments fence{.type = ddi::CreateFenceArguments::MonitoredFence};
    ASSERT_EQ(runtime.kernelCallbacks.CreateFence(device, &fence), S_OK);
    const ddi::WaitFromGpuArguments wait{context, 1, &fence.fence, &one};
    const ddi::SignalFromGpuArguments signal = sim::SignalOf(fence.fence, context, two);

    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    runtime.kernelCallbacks.WaitFromGpu(device, &wait);
    app->queue.Execute({&list});
    runtime.kernelCallbacks.SignalFromGpu(device, &signal);
    EXPECT_EQ(app->buffer.At<u32>(), 0u);
    EXPECT_EQ(*fence.value, 0u);

    ddi::CreateContextArguments other{};
    runtime.kernelCallbacks.CreateContext(device, &other);
    const ddi::SignalFromGpuArguments release = sim::SignalOf(fence.fence, other.context, one);
    runtime.kernelCallbacks.SignalFromGpu(device, &release);
    EXPECT_EQ(app->buffer.At<u32>(), 1u);
    EXPECT_EQ(*fence.value, 2u);

    const ddi::DestroyContextArguments ofContext{other.context};
    runtime.kernelCallbacks.DestroyContext(device, &ofContext);
    const ddi::DestroyFenceArguments ofFence{fence.fence};
    runtime.kernelCallbacks.DestroyFence(device, &ofFence);
}

TEST_F(Execution, ReusesTheMemoryOfALongList) {
    constexpr u32 Count = 10'000;
    const sim::CommandList list = NewList();
    RecordWrites(list, Count);
    app->queue.Execute({&list});
    EXPECT_EQ(CountWrites(Count), Count);
    EXPECT_GT(runtime.CallCount("Allocate"), 2u);

    for (int frame = 0; frame < 2; ++frame) {
        std::memset(&app->buffer.At<u8>(), 0xEE, 4 * Count);
        runtime.ClearLog();
        app->allocator.Reset();
        list.Reset(app->pool);
        RecordWrites(list, Count);
        app->queue.Execute({&list});
        EXPECT_EQ(CountWrites(Count), Count);
        EXPECT_EQ(runtime.CallNames(), std::vector<std::string>{"Submit"});
    }
    ExpectNoErrors(list);
}

TEST_F(Execution, WaitsForMemoryThatIsBeingPagedIn) {
    const sim::CommandList older = NewList();
    older.WriteImmediate(app->buffer.Address() + 4, 1);
    older.Close();
    static const auto makeResident = runtime.kernelCallbacks.MakeResident;
    runtime.kernel.isPagingSlow = true;
    app->device.kernelCallbacks.MakeResident = [](u64 device, ddi::MakeResidentArguments* arguments) {
        return makeResident(device, arguments) == E_PENDING ? S_OK : E_FAIL;
    };
    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    runtime.ClearLog();
    app->queue.Execute({&older, &list});
    app->queue.Execute({&list});
    EXPECT_THAT(runtime.CallNames(), ElementsAre("WaitFromGpu", "Submit", "Submit"));

    const sim::CommandList other = NewList();
    RecordWrites(other, 0);
    runtime.ClearLog();
    app->queue.Execute({&list});
    EXPECT_THAT(runtime.CallNames(), ElementsAre("Submit")) << "the memory of other lists does not count";
    EXPECT_EQ(app->buffer.At<u32>(), 1u);
    ExpectNoErrors(list);
}

TEST_F(Execution, KeepsWhatTheGpuMayStillRead) {
    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    runtime.kernel.isGpuPaused = true;
    app->queue.Execute({&list});
    list.Reset(app->pool);  // but not the allocator: the first recording has yet to run
    list.WriteImmediate(app->buffer.Address() + 4, 2);
    list.Close();
    app->queue.Execute({&list});
    EXPECT_EQ(app->buffer.At<u32>(), 0u);
    runtime.kernel.isGpuPaused = false;
    runtime.kernel.RunGpu();
    EXPECT_THAT((app->buffer.At<std::array<u32, 2>>()), ElementsAre(1, 2));
    ExpectNoErrors(list);
}

TEST_F(Execution, ContinuesAfterAnyFailure) {
    constexpr u32 Count = 1000;  // more than one chunk of command memory
    const auto scenario = [&] {
        const sim::CommandList list = NewList();
        if (list.Result() != S_OK) return;
        const auto tryFrame = [&] {
            RecordWrites(list, Count);
            return list.TakeErrors().empty() && app->Execute({&list}).empty();
        };
        if (!tryFrame()) {
            list.Reset(app->pool);
            EXPECT_TRUE(tryFrame());
        }
        EXPECT_EQ(CountWrites(Count), Count);
    };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

}  // namespace
