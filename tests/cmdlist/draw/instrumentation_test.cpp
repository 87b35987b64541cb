#include "sim/modules/instrumentation_control.h"
#include "tests/cmdlist/draw/draw_test.h"

namespace draw_test {
namespace {

// What the tool was told, and the kernel that it substitutes.
struct {
    std::vector<u64> numbers;
    std::vector<u64> kernelsOfSecondDraw;
    u32 substitute;
} reported;

class InstrumentedDraws : public DrawTest {
  protected:
    InstrumentedDraws() {
        reported = {};
        tool->entries.NotifyDraw = [](void*, u64, u64, u64 number) { reported.numbers.push_back(number); };
        tool->entries.SubstituteKernel = [](void*, u64 kernel, u64 pipeline, u64, u64, u64 number,
                                            u32* start) {
            EXPECT_EQ(kernel / 16, pipeline);
            if (number != 1 || reported.substitute == 0) return;
            reported.kernelsOfSecondDraw.push_back(kernel % 16);
            *start = reported.substitute | 0x3F;
        };
        StartOn({});
    }
    ~InstrumentedDraws() override {  // before the tool is destroyed
        End();
        Stop();
    }

    const sim::InstrumentationTool tool;
};

TEST_F(InstrumentedDraws, RunTheToolsKernelsInEveryStageOfOneDraw) {
    Draw();
    const sim::Draw plain = RunDraws().at(0);
    reported = {.substitute = (*plain.state->Find("CmdPixelShader"))[1]};

    sim::GraphicsDescription description = sim::VariedPipelines()[10];
    description.pixel = {{.name = 20, .widths = 56}};
    RecordAgain();
    Bind(Make(description));
    Draw();
    list->Call(slot::DrawInstanced, 3, 0, 0, 0);  // draws nothing, and is not reported
    Draw();
    Draw();
    const std::vector<sim::Draw>& draws = RunDraws();
    ASSERT_THAT(draws, SizeIs(3));
    EXPECT_THAT(reported.numbers, ElementsAre(0, 1, 2));
    EXPECT_THAT(reported.kernelsOfSecondDraw, ElementsAre(0, 1, 2, 3, 4, 5, 6, 7));
    for (const sim::StageInputs& stage : draws[1].inputs->stages)
        EXPECT_THAT(stage.kernels, testing::Each(plain.inputs->stages[DrawInputs::Pixel].kernels.at(0)));
    EXPECT_EQ(sim::KernelOf(draws[0], DrawInputs::Pixel, 2).code, sim::CodeHashOf(*description.pixel));
    EXPECT_THAT(sim::Differences(draws[0], draws[2]), IsEmpty());
}

TEST_F(InstrumentedDraws, FlushBeforeEachGeometryShaderIfTheGpuNeedsIt) {
    StartOn(sim::FrontEnd().With(sim::Switch::FlushBeforeGeometryShader));
    Bind(Make({.geometry = {{.name = 20}}}));
    Draw();
    Draw();
    RunDraws();
    const auto& commands = runtime.kernel.gpu.commands;
    std::vector<u32> flagsBefore;
    for (std::size_t i = 1; i < commands.size(); ++i) {
        if (commands[i]->Name() == "CmdGeometryShader") flagsBefore.push_back((*commands[i - 1])[1]);
    }
    EXPECT_THAT(flagsBefore,
                ElementsAre(0x101021, 0x101021, 0x101021));  // one for the pipeline state, one for each draw
}

TEST_F(InstrumentedDraws, ReportOnlyTheKernelsThatRun) {
    Draw();
    reported.substitute = (*RunDraws().at(0).state->Find("CmdPixelShader"))[1];
    RecordAgain();
    Bind(Make({.pixel = {{.name = 20, .widths = 16}}}));
    Draw();
    Draw();
    EXPECT_THAT(reported.kernelsOfSecondDraw, ElementsAre(0, 5));
}

}  // namespace
}  // namespace draw_test
