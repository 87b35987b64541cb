#include "bench/bench.h"
#include "bench/host.h"
#include "gpu/commands/streamer.h"
#include "sim/query_heap.h"

// Compares an occlusion query with an empty driver: two calls through table slots that store the same words.

namespace query_bench {
namespace {

using bench::HandleRecord;
using bench::Subject;
using BRIVO::CmdPipeFlush;
using QuerySlot = void (*)(HandleRecord* list, HandleRecord* heap, ddi::QueryType, u32 index);

constexpr u32 Queries = 1024;

[[gnu::noipa]] void Record(QuerySlot begin, QuerySlot end, HandleRecord* list, HandleRecord* heap,
                           std::size_t n) {
    for (u32 i = 0; i < n; ++i) {
        begin(list, heap, ddi::QueryType::Occlusion, i % Queries);
        end(list, heap, ddi::QueryType::Occlusion, i % Queries);
    }
}

Subject InThisDriver() {
    struct Host : bench::Host {
        const sim::QueryHeap heap{app.device, {ddi::QueryHeapType::Occlusion, Queries}};
    };
    auto host = std::make_shared<Host>();
    const QuerySlot begin = host->app.device.Entry(slot::BeginQuery).function;
    const QuerySlot end = host->app.device.Entry(slot::EndQuery).function;
    return {.run = [=](std::size_t n) { Record(begin, end, host->list.Handle(), host->heap.Handle(), n); },
            .prepare =
                [=](std::size_t) {
                    host->list.Close();
                    host->Reset();
                }};
}

struct EmptyDriver {
    std::vector<CmdPipeFlush> memory;
    CmdPipeFlush* next = nullptr;
    u64 heapAddress = 0x1'0000'0000;
    HandleRecord list{this, {}}, heap{&heapAddress, {}};
};

template <u32 Offset>
void StoreDepthCount(HandleRecord* list, HandleRecord* heap, ddi::QueryType, u32 index) {
    ::new (static_cast<EmptyDriver*>(list->object)->next++)
        CmdPipeFlush{.flags = CmdPipeFlush::WriteDepthCount | CmdPipeFlush::DepthStall,
                     .address = *static_cast<u64*>(heap->object) + 16 * index + Offset};
}

Subject InAnEmptyDriver() {
    auto driver = std::make_shared<EmptyDriver>();
    return {.run =
                [=](std::size_t n) {
                    Record(StoreDepthCount<0>, StoreDepthCount<8>, &driver->list, &driver->heap, n);
                },
            .prepare =
                [=](std::size_t n) {
                    driver->memory.resize(2 * n);
                    driver->next = driver->memory.data();
                }};
}

BENCHMARK_AGAINST_FLOOR("recording.query", InThisDriver, InAnEmptyDriver, bench::AtMost{2.4});

}  // namespace
}  // namespace query_bench
