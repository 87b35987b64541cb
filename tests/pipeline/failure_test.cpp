#include "tests/failures.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

// Creates all that a dispatch needs, from the adapter on, and runs it. Returns all reported failures.
std::vector<HRESULT> RunDispatch(sim::Runtime& runtime) {
    const auto failed = [](const auto& object) { return object.Result() != S_OK; };
    const sim::Adapter adapter(runtime);
    if (failed(adapter)) return {adapter.Result()};
    const sim::Device device(adapter);
    if (failed(device)) return {device.Result()};
    ProvideShaderCache(device);
    const sim::CommandQueue queue(device);
    if (failed(queue)) return {queue.Result()};
    const sim::CommandAllocator allocator(device);
    if (failed(allocator)) return {allocator.Result()};
    const sim::CommandPool pool(device, allocator);
    if (failed(pool)) return {pool.Result()};
    const sim::DescriptorHeap views(device, ddi::DescriptorHeapType::Views, 8);
    if (failed(views)) return {views.Result()};
    const sim::RootSignature signature(device, Signature);
    if (failed(signature)) return {signature.Result()};
    const sim::Shader shader(device, signature, {1, 2}),
        pixelShader(device, signature, {3}, slot::CreatePixelShader);
    std::vector<HRESULT> failures = runtime.TakeErrors(device.RuntimeHandle());
    if (!failures.empty()) return failures;
    const sim::PipelineState pipeline(device, signature, shader);
    if (failed(pipeline)) return {pipeline.Result()};

    const Recorder recorder(device, pool);
    if (failed(recorder.List())) return {recorder.List().Result()};
    failures = recorder.List().TakeErrors();
    if (!failures.empty()) return failures;
    recorder.SetHeaps({&views});
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(signature);
    recorder.SetTable(Views, views.GpuStart());
    recorder.Dispatch();
    recorder.List().Close();
    failures = recorder.List().TakeErrors();
    if (!failures.empty()) return failures;
    queue.Execute({&recorder.List()});
    return runtime.TakeErrors(device.RuntimeHandle());
}

void ExpectDispatchOrFailure(sim::Runtime& runtime) {
    const std::vector<HRESULT> failures = RunDispatch(runtime);
    if (failures.empty()) {
        EXPECT_EQ(runtime.kernel.gpu.dispatches.size(), 1u) << "an unreported failure";
    } else {
        EXPECT_THAT(failures, testing::Each(testing::AnyOf(E_OUTOFMEMORY, E_FAIL)));
    }
    EXPECT_EQ(sim::Compiler().Problems(), "");
}

using FailureTest = sim::SimulatorTest;

TEST_F(FailureTest, OfTheRuntimeLeavesNothing) {
    sim::ForEachFailingCall(ExpectDispatchOrFailure);
}

TEST_F(FailureTest, OfTheDriversOwnMemoryLeavesNothing) {
    sim::ForEachFailingAllocation(ExpectDispatchOrFailure);
}

TEST_F(FailureTest, OfTheCompilerModuleLeavesNothing) {
    const sim::FailureKind kind = sim::FailingCalls("call of the compiler", sim::Compiler());
    const u64 calls = sim::FailEachInTurn(kind, [&](u64 n) {
        runtime.kernel.gpu.ClearLog();
        runtime.shaderCache.clear();
        kind.begin(n);
        ExpectDispatchOrFailure(runtime);
        sim::ExpectClean(runtime);
        return kind.end();
    });
    EXPECT_GT(calls, 10u);
}

}  // namespace
}  // namespace state_test
