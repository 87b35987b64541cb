#include "bench/bench.h"
#include "bench/host.h"
#include "sim/resource.h"

namespace {

using bench::Subject;

constexpr u32 WritesInCall = 8;

struct Host : bench::Host {
    ddi::ImmediateWrite writes[WritesInCall];
    const bench::Entry<slot::WriteBufferImmediate> write{app.device};

    Host() { std::fill(std::begin(writes), std::end(writes), ddi::ImmediateWrite{app.buffer.Address(), 0}); }
    void Write(u32 value, u32 count = 1) {
        for (u32 i = 0; i < count; ++i) writes[i].value = value;
        write(list.Handle(), count, writes, nullptr);
    }
};

Subject ImmediateWrites() {
    auto host = std::make_shared<Host>();
    return {.run =
                [=](std::size_t n) {
                    for (u32 i = 0; i < n; ++i) host->Write(i, WritesInCall);
                },
            .prepare =
                [=](std::size_t) {
                    host->close(host->list.Handle());
                    host->Reset();
                }};
}

Subject StoreTheSameWords() {
    auto memory = std::make_shared<std::vector<u32>>();
    return {.run =
                [=](std::size_t n) {
                    u32* words = memory->data();
                    for (u32 i = 0; i < n * WritesInCall; ++i, words += 5) {
                        words[0] = 0x10000002;
                        words[1] = 0x1000;
                        words[2] = 1;
                        words[3] = i;
                        words[4] = 0;
                        bench::ClobberMemory();
                    }
                },
            .prepare = [=](std::size_t n) { memory->resize(n * WritesInCall * 5); }};
}

Subject ShortLists() {
    auto host = std::make_shared<Host>();
    return {.run = [=](std::size_t n) {
        for (u32 i = 0; i < n; ++i) {
            host->Write(i);
            host->CloseAndExecute();
            host->Reset();
        }
    }};
}

// The floor of ShortLists: what the runtime and the GPU do with the batch of one such list.
Subject SubmitTheSameBatch() {
    auto host = std::make_shared<Host>();
    host->Write(1);
    host->runtime.keepsLog = true;
    host->CloseAndExecute();
    host->runtime.keepsLog = false;
    const auto batch = host->runtime.ArgumentsOf<ddi::SubmitArguments>("Submit").back();
    return {.run = [=](std::size_t n) {
        const u64 device = host->app.device.RuntimeHandle();
        for (; n != 0; --n) host->runtime.kernelCallbacks.Submit(device, &batch);
    }};
}

// Maps the same 64,000 tiles, each as a range of its own, with `RangesInCall` of them in each call.
template <u32 RangesInCall>
Subject TileMappings() {
    constexpr u32 Tiles = 64'000, HeapTiles = 64;
    constexpr u64 TileSize = 0x10000;
    struct TileHost : bench::Host {
        const sim::Resource heap{app.device, sim::DescribeBuffer(HeapTiles* TileSize)};
        const sim::Resource buffer{app.device, sim::DescribeBuffer(Tiles* TileSize),
                                   sim::Resource::Reserved{}};
        std::vector<u32> offsets, counts = std::vector<u32>(RangesInCall, 1);
    };
    auto host = std::make_shared<TileHost>();
    for (u32 i = 0; i < RangesInCall; ++i) host->offsets.push_back(i * 7 % HeapTiles);
    return {.run = [=](std::size_t n) {
        for (u64 first = 0; first < n * Tiles; first += RangesInCall) {
            const ddi::TileCoordinate start{.x = static_cast<u32>(first % Tiles)};
            const ddi::TileRegionSize size{.tileCount = RangesInCall};
            host->app.queue.Call(slot::UpdateTileMappings, host->buffer.Handle(), 1, &start, &size,
                                 host->heap.Heap(), RangesInCall, nullptr, host->offsets.data(),
                                 host->counts.data(), 0);
        }
        if (!host->runtime.TakeErrors(host->app.device.RuntimeHandle()).empty())
            throw std::runtime_error("The tiles were not mapped.");
    }};
}

BENCHMARK_AGAINST_FLOOR("queue.immediate_write", ImmediateWrites, StoreTheSameWords, bench::AtMost{3.75});
BENCHMARK_AGAINST_FLOOR("queue.list", ShortLists, SubmitTheSameBatch, bench::AtMost{2.05});
BENCHMARK_AGAINST_FLOOR("queue.tile_mappings", TileMappings<64'000>, TileMappings<1000>, bench::AtMost{1.1});

}  // namespace
