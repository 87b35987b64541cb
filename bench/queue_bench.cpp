#include "bench/bench.h"
#include "bench/host.h"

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

// What the runtime and the GPU do with the batch of such a list.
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

BENCHMARK_AGAINST_FLOOR("queue.immediate_write", ImmediateWrites, StoreTheSameWords, bench::AtMost{4});
BENCHMARK_AGAINST_FLOOR("queue.list", ShortLists, SubmitTheSameBatch, bench::AtMost{3});

}  // namespace
