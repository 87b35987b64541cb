#include <thread>

#include "sim/slots.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"
#include "tests/target_views.h"

namespace ml_test {
namespace {

using MetaCommandThreadsTest = MlTest;

TEST_F(MetaCommandThreadsTest, ListsRecordOneOperatorAtOnceWhileOthersAreCreated) {
    GemmCreateDesc gemm = DescribeGemm();
    gemm.ADesc.Flags = gemm.BDesc.Flags = TensorFlags::Managed;
    Operation operation = Create(sim::guid::Gemm, gemm);
    const TensorData a = operation.Input("A", gemm.ADesc), b = operation.Input("B", gemm.BDesc);
    const std::vector<u64> first = operation.Handles(Stage::Initialization),
                           each = operation.Handles(Stage::Execution);

    struct Recorder {
        const sim::Device& device;
        sim::CommandAllocator allocator{device};
        sim::CommandPool pool{device, allocator};
        sim::CommandList list{device, pool};
    } recorders[] = {{app->device}, {app->device}, {app->device}};
    const auto record = [&](const sim::CommandList& list) {
        views->BindTo(list);
        for (int i = 0; i < 10; ++i) {
            list.Call(slot::InitializeMetaCommand, operation.Command().Handle(), first.data(),
                      first.size() * sizeof(u64));
            sim::AwaitUnorderedAccess(list);
            list.Call(slot::ExecuteMetaCommand, operation.Command().Handle(), each.data(),
                      each.size() * sizeof(u64));
            sim::AwaitUnorderedAccess(list);
            EXPECT_EQ(sim::MetaCommand(app->device, sim::guid::Gemm, &gemm, sizeof gemm).Result(), S_OK);
        }
    };
    std::vector<std::jthread> threads;
    for (const Recorder& recorder : recorders) threads.emplace_back(record, std::cref(recorder.list));
    threads.clear();

    for (const Recorder& recorder : recorders) {
        for (const char* written : {"Output", "Persistent"})
            std::ranges::fill(operation.Bytes(written), 0xFF);
        Run(recorder.list);
        ExpectElements(operation.Output("Output", gemm.OutputDesc), GemmReference(gemm, a, b, b));
    }
}

}  // namespace
}  // namespace ml_test
