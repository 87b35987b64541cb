#include <memory>

#include "sim/pipelines.h"
#include "sim/slots.h"
#include "tests/fixture.h"

namespace {

using testing::IsEmpty;

// An application that runs out of memory and continues, also with the list that failed.
class RecordingFailure : public sim::ApplicationTest {
  protected:
    static constexpr u32 ManyConstants = 60;

    static std::unique_ptr<sim::RootSignature> SignatureOf(const sim::Device& device, u32 constantsBefore) {
        const ddi::RootParameter parameter{.type = ddi::RootParameter::Constants, .use = {0, 0, 1}};
        const std::vector<ddi::RootParameter> parameters(constantsBefore + 1, parameter);
        const ddi::RootSignatureDescription description{constantsBefore + 1, parameters.data(), 0, nullptr,
                                                        0};
        return std::make_unique<sim::RootSignature>(device, description);
    }

    // Records so many constants that the list's memory for them grows.
    static void Record(const sim::CommandList& list, const sim::RootSignature& small,
                       const sim::RootSignature& large, const sim::PipelineState& pipeline) {
        const ddi::SamplePosition position{-8, 7};
        list.Call(slot::SetSamplePositions, 1, 1, &position);
        list.Call(slot::SetPipelineState, pipeline.Handle());
        for (u32 i = 0; i < Dispatches; ++i) {
            list.Call(slot::SetComputeRootSignature, small.Handle());
            list.Call(slot::SetComputeRootSignature, large.Handle());
            list.Call(slot::SetComputeRoot32BitConstant, ManyConstants, i, 0);
            list.Call(slot::Dispatch, 1, 1, 1);
        }
        list.Close();
    }
    static constexpr u32 Dispatches = 70;

    void Continue(bool recordsAgain) {
        const auto small = SignatureOf(app->device, 0), large = SignatureOf(app->device, ManyConstants);
        if (small->Result() != S_OK || large->Result() != S_OK) return;
        const sim::Shader shader(app->device, *large, {1, 2});
        if (!Errors().empty()) return;
        const sim::PipelineState pipeline(app->device, *large, shader);
        std::optional<sim::CommandAllocator> allocator(std::in_place, app->device);
        if (pipeline.Result() != S_OK || allocator->Result() != S_OK) return;
        const sim::CommandPool pool(app->device, *allocator);
        if (pool.Result() != S_OK) return;
        const sim::CommandList list(app->device, pool);
        if (list.Result() != S_OK) return;

        Record(list, *small, *large, pipeline);
        const bool hasFailed = !list.TakeErrors().empty();
        list.WriteImmediate(app->buffer.Address(), 1);
        EXPECT_THAT(list.TakeErrors(), testing::ElementsAre(E_INVALIDARG))
            << "the list is closed in any case";
        if (hasFailed && recordsAgain) {
            list.Reset(pool);
            Record(list, *small, *large, pipeline);
            EXPECT_THAT(list.TakeErrors(), IsEmpty());
            runtime.kernel.gpu.ClearLog();
            EXPECT_THAT(app->Execute({&list}), IsEmpty());
            EXPECT_EQ(runtime.kernel.gpu.dispatches.size(), Dispatches);
        }
        if (!recordsAgain) allocator.reset();  // before its list
    }
};

TEST_F(RecordingFailure, LeavesAListThatCanBeUsedAgainOrDestroyedLast) {
    for (const bool recordsAgain : {true, false}) {
        FailEachCallback([&] { Continue(recordsAgain); });
        FailEachAllocation([&] { Continue(recordsAgain); });
    }
}

TEST_F(RecordingFailure, InCloseLeavesAClosedAndEmptyList) {
    const sim::CommandList list = NewList();
    list.WriteImmediate(app->buffer.Address(), 1);
    list.Close();
    list.Reset(app->pool);
    list.WriteImmediate(app->buffer.Address(), 2);
    list.Call(slot::DispatchRays, nullptr);  // selects a buffer that has no memory yet
    runtime.ClearLog();
    runtime.FailAny(1, E_OUTOFMEMORY);
    list.Close();
    EXPECT_THAT(list.TakeErrors(), testing::ElementsAre(E_OUTOFMEMORY));
    EXPECT_THAT(app->Execute({&list}), IsEmpty());
    EXPECT_EQ(app->buffer.At<u32>(), 0u);
}

}  // namespace
