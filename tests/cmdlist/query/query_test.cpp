#include "tests/cmdlist/query/query_test.h"

#include <thread>

#include "cmdlist/command_list.h"
#include "cmdlist/query/query_heap.h"
#include "cmdlist/query/query_shaders.h"
#include "tests/shader_check.h"
#include "tests/target_views.h"

namespace query_test {
namespace {

using BRIVO::CmdPipeFlush;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
constexpr u64 Untouched = ValueBuffer::Untouched;

class Queries : public sim::ApplicationTest {
  protected:
    // Writes values into a heap's slots directly, without the GPU.
    void Fill(const sim::QueryHeap& heap, const Values& values) {
        BRIVO::ResidencyValue ignored;
        const u64 address = BRIVO::ObjectFromHandle<BRIVO::QueryHeap>(heap.Handle()).Use({}, 0, 0, ignored);
        runtime.kernel.Write(address, values.data(), values.size() * sizeof(u64));
    }
    // The flags of each flush in the last run.
    std::vector<u32> FlagsOfFlushes() const {
        std::vector<u32> flags;
        for (const auto& flush : CommandsNamed("CmdPipeFlush"))
            flags.push_back(flush->Get(&CmdPipeFlush::flags));
        return flags;
    }
    static unsigned Compiles() {
        return sim::Compiler().Calls<&siblings::ShaderCompilerEntryTable::CompileCsProgram>();
    }
};
using QueriesInThreads = Queries;

TEST_F(Queries, CountTheApplicationsWorkBetweenBeginAndEnd) {
    const Work work(*app);
    const sim::GraphicsPipeline tessellating(app->device, work.scene.signature, [] {
        for (const sim::GraphicsDescription& description : sim::VariedPipelines()) {
            if (description.hull && !description.geometry) return description;
        }
        return sim::GraphicsDescription();
    }());
    sim::GraphicsDescription description = sim::Scene::Description();
    description.geometry = {{.name = 9}};
    description.streamOutput = {{{0, 0, 0, 0xF}, {2, 1, 0, 0xF}, {3, 2, 0, 0xF}}, {16, 16, 16}};
    const sim::GraphicsPipeline streaming(app->device, work.scene.signature, description);
    const u64 data = work.scene.data.Address() + 0x8000;  // after the vertices
    const ddi::StreamOutputBufferView outputs[] = {{data, 480, data}, {data, 96, data}, {data, 48, data}};
    const sim::QueryHeap timestamps(app->device, {HeapType::Timestamp, 40});
    const ValueBuffer scratch = ValueBuffer::For(app->device, 80);

    // 2 plain triangles, 5 through a geometry shader, 11 tessellated ones, 13 groups.
    const struct {
        HeapType heap;
        Query type;
        Values expected;
    } cases[] = {
        {HeapType::Occlusion, Query::Occlusion, {18}},
        {HeapType::Occlusion, Query::BinaryOcclusion, {1}},
        {HeapType::PipelineStatistics, Query::PipelineStatistics, {54, 18, 54, 5, 5, 18, 18, 18, 11, 33, 13}},
        {HeapType::PipelineStatistics1,
         Query::PipelineStatistics1,
         {54, 18, 54, 5, 5, 18, 18, 18, 11, 33, 13, 0, 0, 0}},
        {HeapType::StreamOutputStatistics, Query::StreamOutputStatistics0, {5, 5}},
        {HeapType::StreamOutputStatistics, Query::StreamOutputStatistics1, {0, 0}},
        {HeapType::StreamOutputStatistics, Query::StreamOutputStatistics2, {2, 5}},
        {HeapType::StreamOutputStatistics, Query::StreamOutputStatistics3, {1, 5}},
    };
    for (const auto& [heapType, type, expected] : cases) {
        SCOPED_TRACE(static_cast<u32>(type));
        const sim::QueryHeap heap(app->device, {heapType, 3});
        const ValueBuffer results = ValueBuffer::For(app->device, 2 * expected.size() + 2);
        const sim::CommandList list = NewList();
        const auto ownWork = [&] {
            sim::ClearTarget(app->device, list, {work.scene.targets[0]}, {1, 0, 0, 1}, {{0, 0, 9, 9}});
            list.Call(slot::CopyBufferRegion, {scratch.Handle(), 320}, {scratch.Handle(), 0}, 320);
            Resolve(list, timestamps, Query::Timestamp, 0, 40, scratch);
        };
        list.Call(slot::SoSetTargets, 0, 3, outputs);
        work.Draw(list, 100, &streaming);
        list.Call(slot::BeginQuery, heap.Handle(), type, 1);
        work.Draw(list, 2);
        ownWork();
        work.Draw(list, 5, &streaming);
        work.Dispatch(list, 13);
        list.Call(slot::BeginQuery, heap.Handle(), type, 2);
        ownWork();
        list.Call(slot::EndQuery, heap.Handle(), type, 2);
        work.Draw(list, 11, &tessellating);
        list.Call(slot::EndQuery, heap.Handle(), type, 1);
        work.Draw(list, 100, &streaming);
        Resolve(list, heap, type, 1, 2, results, 1);
        Run(list);

        Values all(2 * expected.size() + 2, 0);
        all.front() = all.back() = Untouched;
        std::ranges::copy(expected, all.begin() + 1);
        EXPECT_EQ(results.Read(), all);
    }
}

TEST_F(Queries, CountDispatchesInComputeLists) {
    const Work work(*app);
    const sim::QueryHeap heap(app->device, {HeapType::PipelineStatistics, 1});
    const ValueBuffer results = ValueBuffer::For(app->device, 11);
    const sim::CommandList list(app->device, app->pool, ddi::CommandListType::Commands,
                                ddi::CommandListEngines::Compute);
    list.Call(slot::BeginQuery, heap.Handle(), Query::PipelineStatistics, 0);
    work.Dispatch(list, 7);
    list.Call(slot::EndQuery, heap.Handle(), Query::PipelineStatistics, 0);
    Resolve(list, heap, Query::PipelineStatistics, 0, 1, results);
    Run(list);
    EXPECT_THAT(results.Read(), ElementsAre(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 7));
}

TEST_F(Queries, TimestampsRiseInEveryTypeOfList) {
    using Engines = ddi::CommandListEngines;
    const ValueBuffer scratch = ValueBuffer::For(app->device, 2);
    for (const u32 engines : {Engines::Graphics, Engines::Compute, Engines::Copy}) {
        for (const u32 count : {3u, 21u}) {
            const bool isCopy = engines == Engines::Copy;
            const sim::QueryHeap heap(app->device,
                                      {isCopy ? HeapType::CopyQueueTimestamp : HeapType::Timestamp, count});
            const ValueBuffer results = ValueBuffer::For(app->device, count);
            const sim::CommandList list(app->device, app->pool, ddi::CommandListType::Commands, engines);
            for (u32 i = 0; i < count; ++i) {
                list.Call(slot::EndQuery, heap.Handle(), Query::Timestamp, i);
                if (i % 2 == 0)
                    list.Call(slot::CopyBufferRegion, {scratch.Handle(), 8}, {scratch.Handle(), 0}, 8);
            }
            Resolve(list, heap, Query::Timestamp, 0, count, results);
            Run(list);
            const Values times = results.Read();
            EXPECT_TRUE(std::ranges::adjacent_find(times, std::greater_equal()) == times.end());
            EXPECT_NE(times.back(), Untouched);
        }
    }
}

// Neighboring slots lie in the same line of the cache through which kernels read them.
TEST_F(Queries, TheKernelResolvesNewQueriesBesideOlderResults) {
    constexpr u32 Half = 20;
    const Work work(*app);
    const sim::QueryHeap heap(app->device, {HeapType::Timestamp, 2 * Half});
    const ValueBuffer results = ValueBuffer::For(app->device, 2 * Half);
    const sim::CommandList list = NewList();
    work.Dispatch(list, 1);
    for (const u32 first : {0u, Half}) {
        for (u32 i = first; i < first + Half; ++i)
            list.Call(slot::EndQuery, heap.Handle(), Query::Timestamp, i);
        Resolve(list, heap, Query::Timestamp, first, Half, results, first);
    }
    Run(list);
    const Values times = results.Read();
    EXPECT_TRUE(std::ranges::adjacent_find(times, std::greater_equal()) == times.end());
}

TEST_F(Queries, ResolveAlikeByCommandsAndByKernel) {
    EXPECT_TRUE(sim::IsValidShader(BRIVO::OcclusionResolveShader()));
    EXPECT_TRUE(sim::IsValidShader(BRIVO::TimestampResolveShader()));
    // Each value and the next one serve as a begin and an end: with a borrow, without one, with equal halves.
    constexpr u64 Awkward[] = {0,       0xFFFF'FFFF, 0x1'0000'0000, 0x7'0000'0000, 0x7'0000'0000,
                               ~u64{0}, 0x8000'0001};
    constexpr u32 First = 3, Max = 65;
    Values slots(2 * (First + Max));
    for (u64 i = 0; i < slots.size(); ++i) slots[i] = Awkward[i % std::size(Awkward)];
    const sim::QueryHeap heap(app->device, {HeapType::Occlusion, First + Max});
    const sim::QueryHeap timestamps(app->device, {HeapType::Timestamp, 2 * (First + Max)});
    Fill(heap, slots);
    Fill(timestamps, slots);

    for (const Query type : {Query::Occlusion, Query::BinaryOcclusion, Query::Timestamp}) {
        for (const auto& [count, groups] :
             {std::pair(0u, 0u), {19, 0}, {20, 1}, {32, 1}, {33, 2}, {Max, 3}}) {
            SCOPED_TRACE(testing::Message() << count << " of type " << static_cast<u32>(type));
            const ValueBuffer results = ValueBuffer::For(app->device, count + 2);
            const sim::CommandList list = NewList();
            Resolve(list, type == Query::Timestamp ? timestamps : heap, type, First, count, results, 1);
            const sim::Gpu& gpu = Run(list);
            EXPECT_EQ(gpu.dispatches.empty() ? 0 : gpu.dispatches[0].groups[0],
                      type == Query::BinaryOcclusion ? 0 : groups);

            Values expected{Untouched};
            for (u32 i = First; i < First + count; ++i) {
                const u64 samples = slots[2 * i + 1] - slots[2 * i];
                expected.push_back(type == Query::Timestamp   ? slots[i]
                                   : type == Query::Occlusion ? samples
                                                              : samples != 0);
            }
            expected.push_back(Untouched);
            EXPECT_EQ(results.Read(), expected);
        }
    }
    EXPECT_EQ(Compiles(), 2u);
}

TEST_F(Queries, TheKernelLeavesTheApplicationsStateInForce) {
    const Work work(*app);
    const sim::QueryHeap heap(app->device, {HeapType::Occlusion, 20});
    const ValueBuffer results = ValueBuffer::For(app->device, 20);
    const sim::CommandList list = NewList();
    work.Dispatch(list, 2);
    Resolve(list, heap, Query::Occlusion, 0, 20, results);
    list.Call(slot::Dispatch, 2, 1, 1);
    work.Draw(list, 1);
    Resolve(list, heap, Query::Occlusion, 0, 20, results);
    list.Call(slot::DrawInstanced, 3, 1, 0, 0);
    const sim::Gpu& gpu = Run(list);
    ASSERT_EQ(gpu.dispatches.size(), 4u);
    EXPECT_NE(gpu.dispatches[1].descriptor, gpu.dispatches[0].descriptor);
    EXPECT_EQ(gpu.dispatches[2].descriptor, gpu.dispatches[0].descriptor);
    EXPECT_THAT(sim::Differences(gpu.draws.at(0), gpu.draws.at(1)), IsEmpty());
}

TEST_F(Queries, TheKernelGetsTheWorkaroundsOfADispatch) {
    StartOn(
        sim::FrontEnd().With(sim::Switch::ScratchAtomicBeforeKernels).With(sim::Switch::FlushAfterWalker));
    const Values stamps(20, 0x7'0000'0009);
    const sim::QueryHeap heap(app->device, {HeapType::Timestamp, 20});
    Fill(heap, stamps);
    const ValueBuffer results = ValueBuffer::For(app->device, 20);
    const sim::CommandList list = NewList();
    Resolve(list, heap, Query::Timestamp, 0, 20, results);
    std::vector<std::string> names;
    for (const auto& command : Run(list).commands) names.emplace_back(command->Name());
    const std::string expected[] = {"CmdComputeFrontEnd", "CmdComputeStateFlush",
                                    "CmdMemoryAtomic",    "CmdKernelDescriptorLoad",
                                    "CmdComputeWalker",   "CmdComputeStateFlush"};
    EXPECT_FALSE(std::ranges::search(names, expected).empty()) << testing::PrintToString(names);
    EXPECT_EQ(results.Read(), stamps);
}

// Results don't show every register and flush: the simulated GPU gives several counters the same numbers, and
// needs fewer flushes.
TEST_F(Queries, UseTheseRegistersAndFlushes) {
    const sim::QueryHeap heap(app->device, {HeapType::PipelineStatistics1, 1});
    const ValueBuffer results = ValueBuffer::For(app->device, 14);
    const sim::CommandList list = NewList();
    list.Call(slot::BeginQuery, heap.Handle(), Query::PipelineStatistics1, 0);
    list.Call(slot::EndQuery, heap.Handle(), Query::Occlusion, 0);
    list.Call(slot::EndQuery, heap.Handle(), Query::Timestamp, 0);
    for (const Query type :
         {Query::Occlusion, Query::Timestamp, Query::BinaryOcclusion, Query::PipelineStatistics})
        Resolve(list, heap, type, 0, 0, results);
    Run(list);
    std::vector<u32> low;
    for (const auto& store : CommandsNamed("CmdRegisterStore")) {
        if (store->Address(2) % 8 == 0) low.push_back((*store)[1]);
    }
    EXPECT_THAT(low, ElementsAre(0x2310, 0x2318, 0x2320, 0x2328, 0x2330, 0x2338, 0x2340, 0x2348, 0x2300,
                                 0x2308, 0x2290, 0, 0, 0, 0x2348));
    const std::vector<u32> flags = FlagsOfFlushes();
    EXPECT_FALSE(std::ranges::search(flags, std::array<u32, 7>{0x101021, 0xA000, 0xC000, 0x100080, 0x100080,
                                                               0x101021, 0x101021})
                     .empty());
}

TEST_F(Queries, StallIfTheGpuNeedsIt) {
    using Switches = BRIVO::HardwareSwitches;
    BRIVO::Device& device = BRIVO::ObjectFromHandle<BRIVO::Device>(app->device.Handle());
    Switches& switches = const_cast<Switches&>(device.switches);
    const sim::QueryHeap heap(app->device, {HeapType::Occlusion, 1});
    const std::pair<bool*, std::vector<u32>> cases[] = {
        {&switches.timestampsStall, {0x10A000, 0x10C000}},
        {&switches.stallBeforeComputeTimestamp, {0xA000, 0x100000, 0xC000}},
        {&device.timestampQueriesStall, {0xA000, 0x10C000}},
    };
    for (const auto& [isNeeded, expected] : cases) {
        *isNeeded = true;
        const sim::CommandList list = NewList();
        list.Call(slot::DispatchRays, nullptr);  // selects the compute buffer
        list.Call(slot::EndQuery, heap.Handle(), Query::Occlusion, 0);
        list.Call(slot::EndQuery, heap.Handle(), Query::Timestamp, 0);
        Run(list);
        const std::vector<u32> flags = FlagsOfFlushes();
        EXPECT_FALSE(std::ranges::search(flags, expected).empty()) << testing::PrintToString(flags);
        *isNeeded = false;
    }
}

TEST_F(Queries, CanTakeThePixelCountFromItsCopy) {
    const sim::QueryHeap heap(app->device, {HeapType::PipelineStatistics, 1});
    Values slot(24, 1);
    slot[12 + 7] = 6;
    slot[12 + 11] = 10;
    Fill(heap, slot);
    for (const bool readsCopy : {false, true}) {
        const ValueBuffer results = ValueBuffer::For(app->device, 11);
        const sim::CommandList list = NewList();
        BRIVO::ObjectFromHandle<BRIVO::CommandList>(list.Handle()).state.readsPixelCountCopy = readsCopy;
        Resolve(list, heap, Query::PipelineStatistics, 0, 1, results);
        Run(list);
        EXPECT_THAT(results.Read(), ElementsAre(0, 0, 0, 0, 0, 0, 0, readsCopy ? 9 : 5, 0, 0, 0));
    }
}

TEST_F(Queries, OutsideTheirHeapOrBufferAreRefused) {
    const sim::QueryHeap heap(app->device, {HeapType::Occlusion, 4});
    const sim::QueryHeap unknown(app->device, {HeapType{6}, 4}), empty(app->device, {HeapType::Occlusion, 0});
    const ValueBuffer results = ValueBuffer::For(app->device, 3);
    Run(NewList());  // a queue's first run has commands of its own
    const sim::CommandList list = NewList();
    const auto expectRefused = [&](auto entry, auto... arguments) {
        list.Call(entry, arguments...);
        EXPECT_THAT(list.TakeErrors(), ElementsAre(E_INVALIDARG)) << "slot " << entry.number;
    };
    expectRefused(slot::BeginQuery, heap.Handle(), Query::Timestamp, 0u);
    expectRefused(slot::BeginQuery, nullptr, Query::Occlusion, 0u);
    expectRefused(slot::BeginQuery, heap.Handle(), Query::PipelineStatistics, 0u);
    for (const u32 index : {4u, 1u << 28, ~0u})
        expectRefused(slot::EndQuery, heap.Handle(), Query::Occlusion, index);
    for (const auto* none : {&unknown, &empty})
        expectRefused(slot::EndQuery, none->Handle(), Query::Occlusion, 0u);
    const struct {
        u32 first, count;
        u64 offset;
    } ranges[] = {{2, 3, 0}, {~0u, 2, 0}, {0, 4, 0}, {0, 3, 8}, {0, 1, ~u64{7}}};
    for (const auto& [first, count, offset] : ranges)
        expectRefused(slot::ResolveQueryData, heap.Handle(), Query::Occlusion, first, count, results.Handle(),
                      offset);
    expectRefused(slot::ResolveQueryData, heap.Handle(), Query::Occlusion, 0u, 1u, nullptr, 0u);
    expectRefused(slot::SetPredication, results.Handle(), 24u, ddi::PredicationOperation::EqualZero);

    for (const Query ignored : {Query::VideoDecodeStatistics, Query{9}, Query{11}, Query{~0u}}) {
        list.Call(slot::BeginQuery, heap.Handle(), ignored, 0);
        list.Call(slot::EndQuery, heap.Handle(), ignored, 0);
        Resolve(list, heap, ignored, 0, 1, results);
    }
    Run(NewList());
    const std::vector<u32> withoutQueries = FlagsOfFlushes();
    Run(list);
    EXPECT_EQ(FlagsOfFlushes(), withoutQueries);
    EXPECT_THAT(results.Read(), Each(Untouched));

    const sim::QueryHeap huge(app->device, {HeapType::Occlusion, (1u << 28) + 1});
    EXPECT_EQ(huge.Result(), E_OUTOFMEMORY);
    EXPECT_EQ(app->device.Call(slot::CreateQueryHeap, nullptr, huge.Handle()), E_INVALIDARG);
    EXPECT_THAT(Errors(), ElementsAre(E_OUTOFMEMORY, E_INVALIDARG));
}

TEST_F(Queries, AreResolvedAtTheNextTryAfterAnyFailure) {
    const auto scenario = [&] {
        const sim::QueryHeap heap(app->device, {HeapType::Timestamp, 20});
        const ValueBuffer results = ValueBuffer::For(app->device, 20);
        const sim::CommandList list = NewList();
        if (!Errors().empty() || results.Result() != S_OK || list.Result() != S_OK ||
            !list.TakeErrors().empty())
            return;
        Fill(heap, Values(20, 7));
        Resolve(list, heap, Query::Timestamp, 0, 20, results);
        if (list.TakeErrors().empty()) return;
        Resolve(list, heap, Query::Timestamp, 0, 20, results);
        Run(list);
        EXPECT_THAT(results.Read(), Each(7u));
    };
    FailEachCallback(scenario);
    FailEachAllocation(scenario);
}

TEST_F(Queries, WaitUntilTheirMemoryIsResident) {
    const ValueBuffer results = ValueBuffer::For(app->device, 20);
    const sim::CommandList list = NewList();
    runtime.kernel.isPagingSlow = true;
    for (const u32 count : {1u, 1u, 20u}) {  // the second time, only the heap is new
        const sim::QueryHeap heap(app->device, {HeapType::Timestamp, count});
        list.Call(slot::EndQuery, heap.Handle(), Query::Timestamp, 0);
        Resolve(list, heap, Query::Timestamp, 0, count, results);
        Run(list);
        EXPECT_THAT(runtime.TakeProblems(), IsEmpty());
        app->allocator.Reset();
        list.Reset(app->pool);
    }
}

TEST_F(QueriesInThreads, ShareOneKernel) {
    const sim::QueryHeap heap(app->device, {HeapType::Timestamp, 20});
    const ValueBuffer results = ValueBuffer::For(app->device, 20);
    {
        std::vector<std::jthread> threads;
        for (u32 i = 0; i < 4; ++i) {
            threads.emplace_back([&] {
                const sim::CommandAllocator allocator(app->device);
                const sim::CommandPool pool(app->device, allocator);
                const sim::CommandList list(app->device, pool);
                Resolve(list, heap, Query::Timestamp, 0, 20, results);
                EXPECT_THAT(list.TakeErrors(), IsEmpty());
            });
        }
    }
    EXPECT_EQ(Compiles(), 1u);
}

}  // namespace
}  // namespace query_test
