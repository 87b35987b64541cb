#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using testing::ElementsAre;

struct ListMarkers {
    u64 runtimeList;
    u32 firstMarker;
    u32 count;
    const u32* markers;
};

// A chunk of timestamps as the kernel-mode driver finds it.
struct Chunk {
    u32 sequence, slotCount, skipped, reserved;
    u64 slots[16];
};

class Markers : public sim::ApplicationTest {
  protected:
    explicit Markers(const sim::FrontEnd& frontEnd = {}) : ApplicationTest(frontEnd) {}

    // Records a list with markers. If `tracking` is 1, the list writes timestamps at its start and at each
    // marker; if it is 2, also at its end.
    void Record(const sim::CommandList& list, u32 tracking, std::initializer_list<u64> markers) {
        const ddi::ResetCommandListArguments reset{.pool = app->pool.Handle(), .listFlags = tracking};
        list.Call(slot::ResetCommandList, &reset);
        list.WriteImmediate(app->buffer.Address(), 1);
        for (const u64 marker : markers) list.Call(slot::SetMarker, marker);
        list.Close();
        EXPECT_THAT(list.TakeErrors(), testing::IsEmpty());
    }
    ddi::SubmitMarkers Execute(std::initializer_list<const sim::CommandList*> lists) {
        EXPECT_THAT(app->Execute(lists), testing::IsEmpty());
        return runtime.ArgumentsOf<ddi::SubmitArguments>("Submit").back().markers;
    }
    const Chunk& ChunkOf(const ddi::SubmitMarkers& report, u32 index) {
        return *reinterpret_cast<const Chunk*>(
            runtime.kernel.FindAllocation(report.allocations[index]).memory);
    }

    const sim::CommandList first{app->device, app->pool}, second{app->device, app->pool};
};

TEST_F(Markers, OfOneListAreReportedWithTheirTimes) {
    Record(first, 1, {5, 6});
    for (const u32 sequence : {1, 2}) {
        const ddi::SubmitMarkers report = Execute({&first});
        EXPECT_EQ(report.mode, 1u);
        EXPECT_EQ(report.sequence, sequence);
        ASSERT_EQ(report.markerCount, 2u);
        EXPECT_EQ(static_cast<const u32*>(report.markersOrLists)[1], 6u);
        ASSERT_EQ(report.allocationCount, 1u);
        const Chunk& chunk = ChunkOf(report, 0);
        EXPECT_EQ(chunk.sequence, sequence);
        EXPECT_EQ(chunk.slotCount, 3u) << "the start and two markers";
        EXPECT_LT(0u, chunk.slots[0]);
        EXPECT_LT(chunk.slots[0], chunk.slots[1]);
        EXPECT_LT(chunk.slots[1], chunk.slots[2]);
    }
    Record(first, 1, {});
    EXPECT_EQ(ChunkOf(Execute({&first}), 0).slotCount, 1u) << "the start alone";
    Record(first, 0, {5});
    EXPECT_EQ(Execute({&first}).mode, 0u);
}

TEST_F(Markers, OfListsThatRunTogetherHaveOneStartAndOneEnd) {
    u32 answer = 0;
    const ddi::GetCapsArguments question{.type = 1071, .data = &answer, .dataSize = sizeof answer};
    ASSERT_EQ(app->adapter.Call(&ddi::AdapterTable::GetCaps, &question), S_OK);
    const sim::CommandList before(app->device, app->pool), after(app->device, app->pool);
    Record(first, 2, {5});
    Record(second, 2, {7, 8});
    for (const sim::CommandList* unmarked : {&before, &after}) Record(*unmarked, 2, {});

    const ddi::SubmitMarkers report = Execute({&before, &first, &second, &after});
    EXPECT_EQ(report.mode, 3u);
    ASSERT_EQ(report.firstMarkerOrListCount, 4u);
    const auto* lists = static_cast<const ListMarkers*>(report.markersOrLists);
    EXPECT_THAT((std::array{lists[0].count, lists[1].count, lists[2].count, lists[3].count}),
                ElementsAre(0, 1, 2, 0));
    EXPECT_EQ(lists[2].markers[1], 8u);
    ASSERT_EQ(report.allocationCount, 2u);
    constexpr u32 Start = 0, End = 1;
    const Chunk &one = ChunkOf(report, 0), &other = ChunkOf(report, 1);
    EXPECT_LT(one.slots[Start], other.slots[3]);
    EXPECT_GT(one.slots[End], other.slots[3]) << "the end of the last list";
    EXPECT_EQ(other.slots[Start], 0u);
    EXPECT_EQ(other.slots[End], 0u);
    EXPECT_THAT((std::array{one.skipped, other.skipped}), ElementsAre(0, 16));

    Execute({&second});
    EXPECT_GT(other.slots[Start], 0u) << "alone, the list writes its own times";
    EXPECT_GT(other.slots[End], other.slots[Start]);
}

struct HardwareMarkers : Markers {
    HardwareMarkers() : Markers(sim::FrontEnd().With(sim::Switch::HardwareQueues)) {}
};

TEST_F(HardwareMarkers, AreReportedBeforeTheirBatch) {
    Record(first, 1, {5, 6});
    runtime.ClearLog();
    app->queue.Execute({&first});
    ASSERT_THAT(runtime.CallNames(), ElementsAre("ReportHardwareMarkers", "HardwareSubmit"));
    const auto report = runtime.ArgumentsOf<ddi::HardwareMarkerArguments>("ReportHardwareMarkers")[0];
    const auto batch = runtime.ArgumentsOf<ddi::HardwareSubmitArguments>("HardwareSubmit")[0];
    EXPECT_EQ(report.queue, batch.queue);
    EXPECT_EQ(report.progressValue, batch.progressValue);
    EXPECT_THAT((std::array{report.precisionBits, report.mode, report.sequence, report.markerCount}),
                ElementsAre(36, 1, 1, 2));
    ASSERT_EQ(report.chunkCount, 1u);
    EXPECT_EQ(static_cast<const Chunk*>(report.chunks[0])->slotCount, 3u);
}

TEST_F(HardwareMarkers, AreNotReportedToARuntimeWithoutACallForThem) {
    const sim::Device older(app->adapter, ddi::DdiVersion::Of(ddi::Interface50, 4));
    const sim::CommandAllocator allocator(older);
    const sim::CommandPool pool(older, allocator);
    const sim::CommandList list(older, pool);
    const sim::CommandQueue queue(older);
    list.Close();
    const ddi::ResetCommandListArguments reset{.pool = pool.Handle(), .listFlags = 1};
    list.Call(slot::ResetCommandList, &reset);
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Call(slot::SetMarker, 5);
    list.Close();
    runtime.ClearLog();
    queue.Execute({&list});
    EXPECT_THAT(runtime.CallNames(), ElementsAre("HardwareSubmit"));
    EXPECT_EQ(app->buffer.At<u32>(), 1u);
}

}  // namespace
