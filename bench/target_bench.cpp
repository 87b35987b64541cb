#include <array>
#include <cstring>
#include <deque>

#include "bench/empty_driver.h"
#include "bench/host.h"
#include "descriptors/target_descriptors.h"
#include "gpu/commands/streamer.h"
#include "sim/resource.h"

namespace {

using bench::HandleRecord;
using bench::Subject;
using State = ddi::ResourceState;

struct Host : bench::Host {
    std::deque<sim::Resource> textures;

    HandleRecord* AddTexture(u32 flags = 0) {
        return textures
            .emplace_back(app.device, sim::DescribeTexture(ddi::Format::R8G8B8A8_UNORM, 256, 256, flags))
            .Handle();
    }
    void Start() {
        close(list.Handle());
        Reset();
    }
};

// A list of the empty driver: only the place for its next bytes.
struct EmptyList {
    std::vector<u8> memory;
    u8* next = nullptr;

    void Start(std::size_t bytes) {
        memory.resize(bytes);
        next = memory.data();
    }
    u8* Take(std::size_t bytes) { return std::exchange(next, next + bytes); }
};

// --- Barriers ---

using Batch = std::array<ddi::ResourceBarrier, 8>;

Subject Barriers() {
    auto host = std::make_shared<Host>();
    Batch batch;
    for (ddi::ResourceBarrier& barrier : batch) {
        barrier = {ddi::BarrierType::Transition, 0,
                   host->AddTexture(),           ddi::AllSubresources,
                   State::CopyDestination,       State::PixelShaderResource};
    }
    const bench::Entry<slot::ResourceBarrier> barrier{host->app.device};
    return {.run =
                [=](std::size_t n) {
                    HandleRecord* const list = host->list.Handle();
                    while (n--) barrier(list, u32{batch.size()}, batch.data());
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

void ReadAndFlush(EmptyList* list, u32 count, const ddi::ResourceBarrier* barriers) {
    u64 read = 0;
    for (const ddi::ResourceBarrier& barrier : std::span(barriers, count)) {
        read += static_cast<u32>(barrier.type) + barrier.flags + reinterpret_cast<u64>(barrier.resource) +
                barrier.stateBefore + barrier.stateAfter;
    }
    ::new (list->Take(sizeof(BRIVO::CmdPipeFlush))) BRIVO::CmdPipeFlush{.data = read};
}

Subject BarriersOfEmptyDriver() {
    auto list = std::make_shared<EmptyList>();
    return {.run =
                [=, batch = Batch{}](std::size_t n) {
                    auto* slot = ReadAndFlush;
                    bench::DoNotOptimize(slot);
                    while (n--) slot(list.get(), batch.size(), batch.data());
                },
            .prepare = [=](std::size_t n) { list->Start(n * sizeof(BRIVO::CmdPipeFlush)); }};
}

// --- Clears of a compressed render target ---

template <bool IsFast>
Subject Clears() {
    auto host = std::make_shared<Host>();
    auto view = std::make_shared<BRIVO::RenderTargetViewDescriptor>();
    const ddi::RenderTargetViewDescription description{
        .resource = host->AddTexture(ddi::ResourceFlags::RenderTarget),
        .format = ddi::Format::R8G8B8A8_UNORM,
        .dimension = ddi::ViewDimension::Texture2D,
        .texture = {.sliceCount = 1}};
    host->app.device.Call(slot::CreateRenderTargetView, &description, reinterpret_cast<u64>(view.get()));
    const bench::Entry<slot::ClearRenderTargetView> clear{host->app.device};
    const Subject subject{.run =
                              [=](std::size_t n) {
                                  HandleRecord* const list = host->list.Handle();
                                  const f32 color[] = {0, 0.5f, 1, 1};
                                  const ddi::Rect part{8, 8, 100, 100};
                                  while (n--)
                                      clear(list, reinterpret_cast<u64>(view.get()), color, IsFast ? 0u : 1u,
                                            &part);
                              },
                          .prepare = [=](std::size_t) { host->Start(); }};
    // The first clears upload their kernel and allocate the list's memory. If that were timed, it would end
    // the search for the number of repetitions so early that the start of the list would count as much as
    // several clears.
    subject.run(128);
    return subject;
}

// What a clear writes: commands, dynamic state, a surface state with its table entry, and vertices.
constexpr std::size_t BytesOfClear = 1060 + 256 + 68 + 96, BytesOfFastClear = 1016 + 256 + 68 + 48;

BENCHMARK_AGAINST_FLOOR("transfer.barriers", Barriers, BarriersOfEmptyDriver, bench::AtMost{4.0});
BENCHMARK_AGAINST_FLOOR("transfer.clear_target", Clears<false>, bench::CopyThroughSlot<BytesOfClear>,
                        bench::AtMost{3.6});
BENCHMARK_AGAINST_FLOOR("transfer.clear_target_fast", Clears<true>, bench::CopyThroughSlot<BytesOfFastClear>,
                        bench::AtMost{3.5});

}  // namespace
