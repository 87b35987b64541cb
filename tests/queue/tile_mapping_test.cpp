#include <latch>
#include <list>
#include <thread>

#include "ddi/clears.h"
#include "tests/queue/tile_test.h"
#include "tests/target_views.h"

namespace tile_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using TileMappings = TileTest;
using TileMappingsThreads = TileTest;

TEST_F(TileMappings, TakeEffectInTheOrderOfTheQueue) {
    for (const Mode& mode : Modes()) {
        for (const bool hasHardwareQueues : {false, true}) {
            SCOPED_TRACE(testing::Message() << mode.name << ", hardware queues " << hasHardwareQueues);
            StartOn(sim::FrontEnd(mode.frontEnd).With(sim::Switch::HardwareQueues, hasHardwareQueues));
            const NumberedHeap heap(app->device, 4), results(app->device, 1);
            const sim::Resource buffer = ReserveBuffer(2), other = ReserveBuffer(2);
            std::list<sim::CommandList> lists;
            // Reads the buffer's first tile, and then writes there.
            const auto exchange = [&](u32 value) {
                const u64 place = 4 * lists.size();
                const sim::CommandList& list = lists.emplace_back(app->device, app->pool);
                list.Call(slot::AtomicCopyBuffer, {results.Handle(), place}, {buffer.Handle(), 0}, 4);
                list.WriteImmediate(buffer.GpuAddress(), value);
                list.Close();
                app->queue.Execute({&list});
            };
            runtime.kernel.isGpuPaused = true;
            exchange(10);
            MapTile(buffer, 0, heap, 1);
            exchange(20);
            MapTile(other, 1, heap, 1);
            MapTile(buffer, 0, heap, 2);
            exchange(30);
            UnmapTile(buffer, 0);
            exchange(40);
            exchange(50);
            Copy(buffer, {0}, other, {1}, {1});
            exchange(60);
            EXPECT_THAT(NumbersIn(buffer, 2), ElementsAre(0, 0)) << "nothing has happened yet";
            runtime.kernel.isGpuPaused = false;
            runtime.kernel.RunGpu();

            EXPECT_THAT((Load<std::array<u32, 6>>(results.GpuAddress())), ElementsAre(0, 2, 3, 0, 0, 20));
            EXPECT_THAT(NumbersIn(heap, 4), ElementsAre(1, 60, 30, 4));
            EXPECT_THAT(NumbersIn(other, 2), ElementsAre(0, 60));
        }
    }
}

TEST_F(TileMappings, GoToTheKernelModeDriverIn1024sBetweenRisingFenceValues) {
    const NumberedHeap heap(app->device, 1);
    const sim::Resource buffer = ReserveBuffer(1025);
    runtime.ClearLog();
    Update(buffer, {{0}}, {{1025}}, &heap, {{TileRangeFlags::Skip, 0, 1025}});
    EXPECT_THAT(runtime.CallNames(), IsEmpty()) << "nothing changes";

    Update(buffer, {{0}}, {{1025}}, &heap, {{TileRangeFlags::ReuseSingleTile, 0, 1025}});
    EXPECT_THAT(runtime.CallNames(), ElementsAre("SignalFromGpu", "UpdateGpuAddress", "WaitFromGpu",
                                                 "SignalFromGpu", "UpdateGpuAddress", "WaitFromGpu"));
    std::vector<std::pair<u32, u64>> batches;
    for (const auto& batch : runtime.ArgumentsOf<ddi::UpdateGpuAddressArguments>("UpdateGpuAddress"))
        batches.emplace_back(batch.count, batch.fenceValue);
    EXPECT_THAT(batches, ElementsAre(std::pair(1024, 1), std::pair(1, 3)));
    EXPECT_THAT(NumbersIn(buffer, 1025), testing::Each(1));
}

// The clear only marks the hierarchy, to which the application maps no tiles.
TEST_F(TileMappings, AReservedDepthBufferTakesItsFastClear) {
    constexpr u32 One = 0x3F800000;
    for (const Mode& mode : Modes()) {
        SCOPED_TRACE(mode.name);
        StartOn(mode.frontEnd);
        const NumberedHeap heap(app->device, 4);
        const sim::Resource depth =
            Reserve(sim::DescribeTexture(ddi::Format::D32_FLOAT, 256, 256, ddi::ResourceFlags::DepthStencil));
        Update(depth, {{0}}, {{4}}, &heap, {{0, 0, 4}});
        const sim::CommandList list = NewList();
        sim::ClearDepth(app->device, list, {depth}, ddi::ClearFlags::Depth, 1, 0);
        sim::Transition(list, depth, ddi::ResourceState::DepthWrite, ddi::ResourceState::Common);
        Run(list);
        EXPECT_THAT(NumbersIn(heap, 4), testing::Each(One));
    }
}

TEST_F(TileMappings, NeedBoundedMemoryWhileTheGpuLagsBehind) {
    constexpr u64 Lag = 10;
    StartOn(sim::FrontEnd().With(sim::Switch::TileUpdatesInBatches));
    const u64 context = runtime.ArgumentsOf<ddi::CreateContextArguments>("CreateContext").back().context;
    sim::KernelDriver& kernel = runtime.kernel;
    ddi::CreateFenceArguments gate{.type = ddi::CreateFenceArguments::MonitoredFence};
    ddi::CreateContextArguments keeper{};
    kernel.CreateFence(&gate);
    kernel.CreateContext(&keeper);
    const auto openGate = [&](u64 count) {
        const ddi::SignalFromGpuArguments signal = sim::SignalOf(gate.fence, keeper.context, count);
        kernel.SignalFromGpu(&signal);
    };
    kernel.gpu.keepsCommands = false;

    const NumberedHeap heap(app->device, 7);
    const sim::Resource buffer = ReserveBuffer(1);
    constexpr u64 Count = 1000;
    for (u64 i = 1; i <= Count; ++i) {
        if (i == 5 * Lag) runtime.ClearLog();
        const ddi::WaitFromGpuArguments wait{context, 1, &gate.fence, &i};
        kernel.WaitFromGpu(&wait);
        MapTile(buffer, 0, heap, i % 7);
        if (i <= Lag) continue;
        openGate(i - Lag);
        ASSERT_THAT(NumbersIn(buffer, 1), ElementsAre((i - Lag) % 7 + 1));
    }
    EXPECT_EQ(runtime.CallCount("Allocate"), 0u);
    EXPECT_EQ(runtime.CallCount("WaitFromCpu"), 0u);

    openGate(Count);
    const ddi::DestroyContextArguments ofKeeper{keeper.context};
    kernel.DestroyContext(&ofKeeper);
    const ddi::DestroyFenceArguments ofGate{gate.fence};
    kernel.DestroyFence(&ofGate);
}

TEST_F(TileMappingsThreads, WithoutAHeapShareOnePlaceholderThatIsDestroyedWithTheResource) {
    sim::Resource buffer = ReserveBuffer(3);
    const sim::CommandQueue other(app->device);
    runtime.ClearLog();
    std::latch start(2);
    const auto unmapAll = [&](const sim::CommandQueue& queue) {
        const u32 flags = TileRangeFlags::Null;
        start.arrive_and_wait();
        queue.Call(slot::UpdateTileMappings, buffer.Handle(), 1, nullptr, nullptr, nullptr, 1, &flags,
                   nullptr, nullptr, 0);
    };
    std::thread thread([&] { unmapAll(other); });
    unmapAll(app->queue);
    thread.join();
    EXPECT_EQ(runtime.CallCount("Allocate"), 1u);
    EXPECT_EQ(runtime.CallCount("MakeResident"), 1u);

    runtime.ClearLog();
    buffer.Destroy();
    EXPECT_THAT(runtime.CallNames(), ElementsAre("FreeGpuAddress", "Evict", "Deallocate"));
}

TEST_F(TileMappings, OfResourcesWithAnAuxiliarySurfaceNeedNoPlaceholder) {
    const auto depth =
        sim::DescribeTexture(ddi::Format::D32_FLOAT, 256, 256, ddi::ResourceFlags::DepthStencil);
    auto multisampled =
        sim::DescribeTexture(ddi::Format::R32_FLOAT, 256, 256, ddi::ResourceFlags::RenderTarget);
    multisampled.sampleCount = 4;
    for (ddi::ResourceDescription description : {depth, multisampled}) {
        description.layout = ddi::TextureLayout::Undefined64K;
        const sim::Resource texture = Reserve(description);
        runtime.ClearLog();
        UnmapTile(texture, 0);
        EXPECT_EQ(runtime.CallCount("UpdateGpuAddress"), 1u);
        EXPECT_EQ(runtime.CallCount("Allocate"), 0u);
    }
}

TEST_F(TileMappings, OutsideTheirHeapOrResourceChangeNothing) {
    const NumberedHeap heap(app->device, 4);
    ddi::ResourceDescription description = sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 256, 256);
    description.layout = ddi::TextureLayout::Undefined64K;
    const sim::Resource buffer = ReserveBuffer(3), texture = Reserve(description);
    const u32 zeros[2] = {};
    const std::tuple<const char*, HRESULT, std::function<void()>> cases[] = {
        {"past the end of the heap", E_FAIL, [&] { Update(buffer, {{0}}, {{2}}, &heap, {{0, 3, 2}}); }},
        {"far past the end of the heap", E_FAIL, [&] { Update(buffer, {{0}}, {{2}}, &heap, {{0, ~0u, 2}}); }},
        {"pages without a heap", E_FAIL, [&] { Update(buffer, {{0}}, {{1}}, nullptr, {{0, 0, 1}}); }},
        {"past the end of the buffer", E_FAIL, [&] { Update(buffer, {{2}}, {{2}}, &heap, {{0, 0, 2}}); }},
        {"outside the texture", E_FAIL,
         [&] { Update(texture, {{1}}, {{2, 1, 2, 1, 1}}, &heap, {{0, 0, 2}}); }},
        {"no such mip", E_FAIL, [&] { Update(texture, {{0, 0, 0, 1}}, {{1}}, &heap, {{0, 0, 1}}); }},
        {"copy from past the end of the source", E_FAIL, [&] { Copy(texture, {0}, buffer, {2}, {2}); }},
        {"not reserved", E_INVALIDARG, [&] { MapTile(heap, 0, heap, 1); }},
        {"copy from what is not reserved", E_INVALIDARG, [&] { Copy(buffer, {0}, heap, {0}, {1}); }},
        {"no resource", E_INVALIDARG,
         [&] {
             app->queue.Call(slot::CopyTileMappings, buffer.Handle(), nullptr, nullptr, nullptr, nullptr, 0);
         }},
        {"two ranges without counts", E_INVALIDARG,
         [&] {
             app->queue.Call(slot::UpdateTileMappings, buffer.Handle(), 1, nullptr, nullptr, heap.Heap(), 2,
                             zeros, zeros, nullptr, 0);
         }},
    };
    for (const auto& [name, error, call] : cases) {
        SCOPED_TRACE(name);
        runtime.ClearLog();
        call();
        EXPECT_THAT(Errors(), ElementsAre(error));
        EXPECT_EQ(runtime.CallCount("UpdateGpuAddress"), 0u);
    }
}

TEST_F(TileMappings, ThatFailCanBeRepeated) {
    const auto scenario = [&](bool isGpuLate) {
        const NumberedHeap heap(app->device, 2);
        const sim::Resource buffer = ReserveBuffer(3);
        if (heap.Result() != S_OK || buffer.Result() != S_OK) return;
        const std::function<void()> calls[] = {
            [&] { Update(buffer, {{0}}, {{2}}, &heap, {{0, 0, 2}}); },
            [&] { Copy(buffer, {1}, buffer, {0}, {1}); },
            [&] { Copy(buffer, {2}, buffer, {0}, {1}); },
            [&] { UnmapTile(buffer, 0); },
        };
        runtime.kernel.isGpuPaused = isGpuLate;
        for (const auto& call : calls) {
            call();
            if (!Errors().empty()) call();
            EXPECT_THAT(Errors(), IsEmpty());
        }
        runtime.kernel.isGpuPaused = false;
        runtime.kernel.RunGpu();
        EXPECT_THAT(NumbersIn(buffer, 3), ElementsAre(0, 1, 1));
    };
    for (const Mode& mode : Modes()) {
        for (const bool isGpuLate : {false, true}) {
            SCOPED_TRACE(testing::Message() << mode.name << ", late GPU " << isGpuLate);
            StartOn(mode.frontEnd);
            FailEachCallback([&] {
                scenario(isGpuLate);
                Errors();  // discards those of the destruction
            });
            FailEachAllocation([&] { scenario(isGpuLate); });
        }
    }
}

}  // namespace
}  // namespace tile_test
