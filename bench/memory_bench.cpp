#include <algorithm>
#include <memory>
#include <vector>

#include "bench/bench.h"
#include "gpu/command_buffer.h"
#include "gpu/commands/graphics.h"
#include "sim/runtime/runtime.h"

namespace {

using bench::Subject;
using namespace BRIVO;

// A pool on the process's heap, so that no call of the runtime is measured.
struct Pool {
    sim::Runtime runtime;
    ddi::FrontEndAdapterBlock block{};
    HardwareSwitches switches{.mapsGpuAddresses = true};
    RuntimeMemory memory{{.runtimeDevice = runtime.NewHandle(),
                          .kernel = &runtime.kernelCallbacks,
                          .block = &block,
                          .switches = &switches}};
    GpuPool pool;

    explicit Pool(MemoryKind kind) : pool(memory, kind) {}
};

struct Recorder : Pool {
    CommandBuffer buffer;

    Recorder() : Pool(MemoryKind::Cpu) {}
    void Reset() {
        buffer.Release();
        pool.RecycleBlocks();
        buffer.Initialize(pool);
    }
};

Subject EmitDraws() {
    auto recorder = std::make_shared<Recorder>();
    return {.run =
                [=](std::size_t n) {
                    for (u32 i = 0; i < n; ++i) {
                        new (recorder->buffer) CmdDrawPrimitive{.vertexCount = i, .instanceCount = 1};
                    }
                },
            .prepare = [=](std::size_t) { recorder->Reset(); }};
}

Subject StoreTheSameWords() {
    auto memory = std::make_shared<std::vector<u32>>();
    return {.run =
                [=](std::size_t n) {
                    u32* words = memory->data();
                    for (u32 i = 0; i < n; ++i, words += 7) {
                        words[0] = 0x7B000005;
                        words[1] = 0;
                        words[2] = i;
                        words[3] = 0;
                        words[4] = 1;
                        words[5] = 0;
                        words[6] = 0;
                        bench::ClobberMemory();
                    }
                },
            .prepare = [=](std::size_t n) { memory->resize(7 * n); }};
}

// Takes one of `Blocks` free blocks from a pool, and returns it. Command lists request about a hundred sizes
// at most: those of single requests, and the doublings of a chunk.
template <u32 Blocks>
Subject ReuseOneOf() {
    constexpr u32 Sizes = std::min(Blocks, 128u);
    auto pool = std::make_shared<Pool>(MemoryKind::CpuRecord);
    const auto size = [](u32 i) { return 32 * (i % Sizes + 1); };
    std::vector<const InternalBuffer*> blocks;
    for (u32 i = 0; i < Blocks; ++i) blocks.push_back(pool->pool.AllocateBlock(size(i)));
    for (const InternalBuffer* block : blocks) pool->pool.Return(block);
    pool->pool.RecycleBlocks();
    return {.run = [=](std::size_t n) {
        for (u32 i = 0; i < n; ++i) {
            pool->pool.Return(pool->pool.AllocateBlock(size(i * 7919)));
            pool->pool.RecycleBlocks();
        }
    }};
}

BENCHMARK_AGAINST_FLOOR("memory.emit", EmitDraws, StoreTheSameWords, bench::AtMost{1.3});
BENCHMARK_AGAINST_FLOOR("memory.pool", ReuseOneOf<10'000>, ReuseOneOf<10>, bench::AtMost{1.35});

}  // namespace
