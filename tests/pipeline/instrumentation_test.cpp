#include "sim/modules/instrumentation_control.h"
#include "tests/pipeline/pipeline_test.h"

namespace state_test {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

using ReportedDispatch = std::array<u64, 3>;  // pipeline, command list, number

std::vector<siblings::VtrakKernelReport> reports;
std::vector<ReportedDispatch> reportedDispatches;

class KernelInstrumentationTest : public PipelineTest {
  protected:
    KernelInstrumentationTest() {
        reports.clear();
        reportedDispatches.clear();
        Stop();
        tool.emplace();
        (*tool)->entries.ReportKernel = [](void*, const siblings::VtrakKernelReport* report,
                                           const void* binary, u64 size) {
            EXPECT_EQ(report->binary, reinterpret_cast<u64>(binary));
            EXPECT_EQ(report->size, size);
            reports.push_back(*report);
        };
        (*tool)->entries.NotifyDraw = [](void*, u64 pipeline, u64 list, u64 number) {
            reportedDispatches.push_back({pipeline, list, number});
        };
    }
    ~KernelInstrumentationTest() override { Stop(); }  // before the tool is destroyed

    std::optional<sim::InstrumentationTool> tool;
};

TEST_F(KernelInstrumentationTest, ReplacesTheKernelOfOneDispatch) {
    static u32 substitute;
    (*tool)->entries.SubstituteKernel = [](void*, u64 kernel, u64 pipeline, u64, u64 list, u64 number,
                                           u32* start) {
        EXPECT_EQ(kernel, reports.at(0).identifier);
        EXPECT_EQ(reportedDispatches.back(), (ReportedDispatch{pipeline, list, number}));
        EXPECT_EQ(*start, ~0u);
        if (number == 2) *start = substitute | 0x3F;
    };
    StartOn();
    const sim::RootSignature signature(app->device, Signature);
    // The GPU runs the code that the tool names, so it has to be a real kernel.
    const sim::Shader toolShader(app->device, signature, {2});
    const sim::PipelineState toolPipeline(app->device, signature, toolShader);
    const Recorder toolRecorder(*app);
    toolRecorder.SetPipeline(toolPipeline);
    toolRecorder.Dispatch();
    substitute = Run(toolRecorder).at(0).OfKernel(BRIVO::KernelDescriptor::Code);
    reports.clear();
    reportedDispatches.clear();

    const sim::Shader shader(app->device, signature, {1});
    const sim::PipelineState pipeline(app->device, signature, shader);
    ASSERT_THAT(reports, SizeIs(1));
    EXPECT_EQ(reports[0].kind, 5u);
    EXPECT_EQ(reports[0].simdWidth, 16u);

    const Recorder recorder(*app);
    recorder.SetPipeline(pipeline);
    recorder.SetSignature(signature);
    recorder.SetConstant(7);
    for (int i = 0; i < 3; ++i) recorder.Dispatch();
    recorder.Dispatch(0);
    const auto& dispatches = Run(recorder);
    ASSERT_THAT(dispatches, SizeIs(3));
    EXPECT_EQ(KernelOf(dispatches[0]).code, shader.CodeHash());
    EXPECT_EQ(dispatches[1].OfKernel(BRIVO::KernelDescriptor::Code), substitute);
    EXPECT_EQ(KernelOf(dispatches[2]).code, shader.CodeHash());
    for (const sim::Dispatch& dispatch : dispatches) EXPECT_EQ(ConstantOf(dispatch), 7u);

    const u64 serial = reports[0].pipeline, list = reportedDispatches.at(0)[1];
    EXPECT_THAT(reportedDispatches,
                ElementsAre(ReportedDispatch{serial, list, 1}, ReportedDispatch{serial, list, 2},
                            ReportedDispatch{serial, list, 3}));
}

}  // namespace
}  // namespace state_test
