#include <array>

#include "bench/bench.h"
#include "bench/host.h"
#include "gpu/commands/compute.h"
#include "sim/pipelines.h"

namespace {

using bench::HandleRecord;
using bench::Subject;

constexpr ddi::RootParameter Constants{
    .type = ddi::RootParameter::Constants, .use = {0, 0, 4}, .visibility = 0};
constexpr ddi::RootSignatureDescription Signature{1, &Constants, 0, nullptr, 0};

// An application whose list has already dispatched once when a run starts.
struct Host : bench::Host {
    sim::RootSignature signature{app.device, Signature};
    sim::Shader shader{app.device, signature, {1}};
    sim::PipelineState pipeline{app.device, signature, shader};
    const bench::Entry<slot::Dispatch> dispatch{app.device};
    const bench::Entry<slot::SetComputeRoot32BitConstant> setConstant{app.device};

    void Start() {
        close(list.Handle());
        Reset();
        bench::Entry<slot::SetPipelineState>{app.device}(list.Handle(), pipeline.Handle());
        bench::Entry<slot::SetComputeRootSignature>{app.device}(list.Handle(), signature.Handle());
        dispatch(list.Handle(), 1, 1, 1);
    }
};

template <bool ChangesConstant>
Subject Dispatches() {
    auto host = std::make_shared<Host>();
    return {.run =
                [=](std::size_t n) {
                    HandleRecord* const list = host->list.Handle();
                    for (u32 i = 0; i < n; ++i) {
                        if (ChangesConstant) host->setConstant(list, 0, i, 0);
                        host->dispatch(list, i + 1, 1, 1);
                    }
                },
            .prepare = [=](std::size_t) { host->Start(); }};
}

void StoreWalker(void* memory, u32 groups) {
    using Walker = BRIVO::CmdComputeWalker;
    Walker* walker = ::new (memory) Walker;
    walker->Overwrite(Walker::IndirectData, 64);
    walker->Overwrite(Walker::GroupsX, groups);
    walker->Overwrite(Walker::GroupsY, 1);
    walker->Overwrite(Walker::GroupsZ, 1);
}

// The constants are the application's, followed by the program's.
template <std::size_t ConstantWords>
Subject StoreTheSameWords() {
    struct Words {
        u32 walker[15];
        std::array<u32, ConstantWords> constants;
    };
    auto memory = std::make_shared<std::vector<Words>>();
    return {.run =
                [=](std::size_t n) {
                    Words* words = memory->data();
                    for (u32 i = 0; i < n; ++i, ++words) {
                        StoreWalker(words->walker, i + 1);
                        if constexpr (ConstantWords != 0) words->constants = {i};
                        bench::ClobberMemory();
                    }
                },
            .prepare = [=](std::size_t n) { memory->resize(n); }};
}

BENCHMARK_AGAINST_FLOOR("recording.dispatch", Dispatches<false>, StoreTheSameWords<0>, bench::AtMost{3.1});
BENCHMARK_AGAINST_FLOOR("recording.dispatch_constant", Dispatches<true>, StoreTheSameWords<16>,
                        bench::AtMost{5.6});

}  // namespace
