#include <set>

#include "sim/host/frame/findings.h"
#include "tests/fixture.h"

// The frame of ./run.sh.

namespace frame {
namespace {

struct Host {
    const char* name;
    ddi::DdiVersion version;
    bool hasHardwareQueues;
    bool isGpuLate;
};

constexpr ddi::DdiVersion Oldest = ddi::DdiVersion::Of(ddi::Interface2, 8), Newest = sim::Device::Newest;

Settings SettingsOf(const Host& host, u32 width, u32 height) {
    return {sim::FrontEnd().With(sim::Switch::HardwareQueues, host.hasHardwareQueues), host.version, width,
            height};
}

Outcome PlayOn(sim::Runtime& runtime, const Host& host, u32 width, u32 height) {
    runtime.kernel.isGpuPaused = runtime.kernel.isPagingSlow = host.isGpuLate;
    return Play(runtime, SettingsOf(host, width, height));
}

void ExpectRight(const std::vector<Finding>& findings) {
    for (const Finding& finding : findings)
        EXPECT_TRUE(finding.isRight) << finding.step << ": " << finding.text;
}

class Frame : public sim::SimulatorTest, public testing::WithParamInterface<Host> {
  protected:
    Frame() { sim::ChoosePasses({.antiAliases = true, .sharpens = true}); }
};

TEST_P(Frame, GoesThroughEverything) {
    const Outcome outcome = PlayOn(runtime, GetParam(), 61, 43);
    ASSERT_EQ(outcome.result, S_OK);
    ExpectRight(CheckSteps(outcome, runtime.kernel.gpu));
    ExpectRight(CheckPasses(outcome));
    EXPECT_EQ(outcome.edges.has_value(), GetParam().version.Interface() >= ddi::Interface50);
    const bool canHaveHardwareQueues = GetParam().version.Interface() >= ddi::Interface50;
    EXPECT_EQ(runtime.CallCount("HardwareSubmit") != 0,
              GetParam().hasHardwareQueues && canHaveHardwareQueues);
}

using PassesOfFrame = sim::SimulatorTest;

TEST_F(PassesOfFrame, AreFoundWhenTheyAreOnAndOnlyThen) {
    for (const sim::ChosenPasses passes : {sim::ChosenPasses{}, {true, false}, {false, true}}) {
        sim::ChoosePasses(passes);
        const Outcome outcome = Play(runtime, {.width = 30, .height = 20});
        ASSERT_EQ(outcome.result, S_OK);
        const std::vector<Finding> findings = CheckPasses(outcome);
        EXPECT_EQ(findings[0].isRight, passes.antiAliases) << findings[0].text;
        EXPECT_EQ(findings[1].isRight, passes.sharpens) << findings[1].text;
        EXPECT_EQ(outcome.after.pixels == outcome.before.pixels, !passes.antiAliases && !passes.sharpens);
    }
}

using CommandsOfFrame = sim::SimulatorTest;

TEST_F(CommandsOfFrame, ArePrintedWithNamedFields) {
    sim::ChoosePasses({.antiAliases = true, .sharpens = true});
    ASSERT_EQ(Play(runtime, {.width = 12, .height = 8}).result, S_OK);
    // The templates of these commands have a few bits whose meaning is unknown.
    const std::set<std::string_view> withOtherBits = {
        "CmdVertexShader", "CmdHullShader",    "CmdDomainShader",   "CmdGeometryShader",   "CmdPixelShader",
        "CmdClip",         "CmdTriangleSetup", "CmdAttributeSetup", "CmdPixelShaderExtra", "CmdPixelWindow"};
    for (const sim::KeptCommand& command : runtime.kernel.gpu.commands) {
        if (withOtherBits.contains(command->Name())) continue;
        EXPECT_THAT(sim::Describe(*command), testing::Not(testing::HasSubstr("other bits")));
    }
}

using FailingFrame = Frame;

// A failure that the driver can work around may cost the frame a post-processing pass, but nothing else. Any
// other failure must be reported to the application.
TEST_P(FailingFrame, IsRightOrReportsItsFailure) {
    u32 failures = 0;
    sim::ForEachFailingCall([&](sim::Runtime& failing) {
        const Outcome outcome = PlayOn(failing, GetParam(), 12, 8);
        if (outcome.result == S_OK) return ExpectRight(CheckSteps(outcome, failing.kernel.gpu));
        EXPECT_NE(failing.FailedCall(), "");
        ++failures;
    });
    EXPECT_GT(failures, 0u);
}

constexpr Host Hosts[] = {
    {"Newest", Newest, false, false},
    {"NewestWithLateGpu", Newest, false, true},
    {"HardwareQueues", Newest, true, false},
    {"HardwareQueuesWithLateGpu", Newest, true, true},
    {"Oldest", Oldest, false, false},
    {"OldestWithHardwareQueues", Oldest, true, false},
    {"OldestWithLateGpu", Oldest, false, true},
    {"Interface10", ddi::DdiVersion::Of(ddi::Interface10, 8), false, false},
    {"Interface30", ddi::DdiVersion::Of(ddi::Interface30, 8), false, false},
};

std::string NameOfHost(const testing::TestParamInfo<Host>& host) {
    return host.param.name;
}

INSTANTIATE_TEST_SUITE_P(, Frame, testing::ValuesIn(Hosts), NameOfHost);
INSTANTIATE_TEST_SUITE_P(, FailingFrame, testing::Values(Hosts[0], Hosts[3], Hosts[4]), NameOfHost);

}  // namespace
}  // namespace frame
