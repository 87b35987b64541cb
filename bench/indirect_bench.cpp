#include <cstring>

#include "bench/bench.h"
#include "bench/host.h"
#include "gpu/commands/graphics.h"
#include "sim/graphics_pipeline.h"
#include "sim/resource.h"

namespace indirect_bench {
namespace {

using bench::Entry;
using bench::HandleRecord;
using bench::Subject;

constexpr u32 BundledDraws = 100, GeneratedDraws = 10'000;

constexpr ddi::RootParameter Constants{
    .type = ddi::RootParameter::Constants, .use = {0, 0, 4}, .visibility = 0};

// An application whose list has already drawn once when a run starts.
struct Host : bench::Host {
    sim::RootSignature signature{app.device, {1, &Constants, 0, nullptr, 0}};
    sim::GraphicsPipeline pipeline{app.device, signature};
    const Entry<slot::DrawInstanced> draw{app.device};
    const Entry<slot::SetGraphicsRoot32BitConstant> setConstant{app.device};
    const Entry<slot::IaSetVertexBuffers> setVertexBuffers{app.device};

    void Start() {
        close(list.Handle());
        Reset();
        list.Call(slot::SetPipelineState, pipeline.Handle());
        list.Call(slot::SetGraphicsRootSignature, signature.Handle());
        draw(list.Handle(), 3, 1, 0, 0);
    }
    ddi::VertexBufferView VerticesOf(u32 number) const {
        return {app.buffer.Address() + 64 * number, 64, 16};
    }
};

Subject ReplayBundle() {
    auto host = std::make_shared<Host>();
    auto bundle =
        std::make_shared<sim::CommandList>(host->app.device, host->app.pool, ddi::CommandListType::Bundle);
    for (u32 i = 0; i < BundledDraws; ++i) {
        const ddi::VertexBufferView vertices = host->VerticesOf(i);
        bundle->Call(slot::SetGraphicsRoot32BitConstant, 0, i, 0);
        bundle->Call(slot::IaSetVertexBuffers, 0, 1, &vertices);
        bundle->Call(slot::DrawInstanced, 3, 1, i, 0);
    }
    bundle->Close();
    struct Both {  // the bundle is destroyed first
        std::shared_ptr<Host> host;
        std::shared_ptr<sim::CommandList> bundle;
    } const both{host, bundle};
    return {.run =
                [both, execute = Entry<slot::ExecuteBundle>(host->app.device)](std::size_t n) {
                    while (n--) execute(both.host->list.Handle(), both.bundle->Handle());
                },
            .prepare = [both](std::size_t) { both.host->Start(); }};
}

Subject CallDirectly() {
    auto host = std::make_shared<Host>();
    std::vector<ddi::VertexBufferView> vertices;
    for (u32 i = 0; i < BundledDraws; ++i) vertices.push_back(host->VerticesOf(i));
    return {.run =
                [=](std::size_t n) {
                    HandleRecord* const list = host->list.Handle();
                    while (n--) {
                        for (u32 i = 0; i < BundledDraws; ++i) {
                            host->setConstant(list, 0, i, 0);
                            host->setVertexBuffers(list, 0, 1, &vertices[i]);
                            host->draw(list, 3, 1, i, 0);
                        }
                    }
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

Subject GenerateDraws() {
    struct Generator : Host {
        sim::CommandSignature draws{app.device, 16, {{ddi::IndirectArgument::Draw}}};
        sim::Resource arguments{app.device, sim::DescribeBuffer(16 * GeneratedDraws)};
        const Entry<slot::ExecuteIndirect> executeIndirect{app.device};
    };
    auto host = std::make_shared<Generator>();
    return {.run =
                [=](std::size_t n) {
                    const ddi::BufferPlacement arguments{host->arguments.Handle()};
                    while (n--)
                        host->executeIndirect(host->list.Handle(), host->draws.Handle(), GeneratedDraws,
                                              arguments, ddi::BufferPlacement{});
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

// Prepares the memory of the generated draws like the driver: clears it, and writes a batch end for each
// draw. The size of a draw's slot is hidden from the compiler, as in the driver, because compilers differ in
// what they make of a known size.
Subject FillSlots() {
    constexpr std::size_t Bytes = sizeof(BRIVO::CmdDrawPrimitive) * GeneratedDraws;
    auto memory = std::make_shared<std::vector<u8>>();
    return {.run =
                [=](std::size_t n) {
                    std::size_t slotBytes = sizeof(BRIVO::CmdDrawPrimitive);
                    bench::DoNotOptimize(slotBytes);
                    for (u8* slots = memory->data(); n--; slots += Bytes) {
                        std::memset(slots, 0, Bytes);
                        for (std::size_t i = 0; i < Bytes; i += slotBytes)
                            ::new (slots + i) BRIVO::CmdBatchEnd;
                        bench::ClobberMemory();
                    }
                },
            .prepare = [=](std::size_t n) { memory->resize(n * Bytes); }};
}

BENCHMARK_AGAINST_FLOOR("recording.bundle", ReplayBundle, CallDirectly, bench::AtMost{1.25});
BENCHMARK_AGAINST_FLOOR("recording.indirect", GenerateDraws, FillSlots, bench::AtMost{1.2});

}  // namespace
}  // namespace indirect_bench
