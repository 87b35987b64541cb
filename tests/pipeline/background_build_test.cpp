#include <latch>
#include <thread>

#include "pipeline/compute_pipeline_state.h"
#include "tests/pipeline/graphics_test.h"

namespace state_test {
namespace {

using BRIVO::BuildMode;
using Background = sim::Runtime::Background;

// A graphics or compute pipeline state.
struct AnyPipeline {
    AnyPipeline(const sim::Device& device, bool isGraphics) : signature(device, Signature) {
        if (isGraphics) {
            state.emplace(device, parts.emplace(device, signature, AllStages()).Description());
        } else {
            state.emplace(device, signature, shader.emplace(device, signature, Words{1}));
        }
    }

    sim::RootSignature signature;
    std::optional<sim::GraphicsParts> parts;
    std::optional<sim::Shader> shader;
    std::optional<sim::PipelineState> state;
};

class BackgroundBuildTest : public PipelineTest, public testing::WithParamInterface<bool> {
  protected:
    BackgroundBuildTest() { Start(); }
    void Start(const sim::FrontEnd& frontEnd = {}) {
        StartOn(frontEnd);
        ProvideShaderCache(app->device);
        app->device.SetBackgroundProcessingMode(0);
    }
    AnyPipeline NewPipeline() const { return {app->device, GetParam()}; }

    // Uses the pipeline state as a draw or dispatch does, which may request its twin. Returns the build mode
    // of the kernel that would run.
    u32 ModeInUse(const AnyPipeline& pipeline) {
        const auto& used =
            BRIVO::ObjectFromHandle<BRIVO::PipelineState>(pipeline.state->Handle()).TwinOrSelf();
        const siblings::Kernel kernel =
            GetParam()
                ? static_cast<const BRIVO::GraphicsPipelineState&>(used).programs.pixel->Compiled().kernels[0]
                : static_cast<const BRIVO::ComputePipelineState&>(used).compiled.program.record.kernels[0];
        return base::Load<sim::KernelMark>(kernel.data).compileMode;
    }
};
using BackgroundBuildThreads = BackgroundBuildTest;

TEST_P(BackgroundBuildTest, TheTwinTakesOverWhenItIsBuilt) {
    {
        const AnyPipeline pipeline = NewPipeline();
        EXPECT_EQ(runtime.RunBackgroundWork(), 0u) << "it has not been used yet";
        for (int i = 0; i < 2; ++i) EXPECT_EQ(ModeInUse(pipeline), BuildMode::Quick);
        EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
        EXPECT_EQ(ModeInUse(pipeline), BuildMode::Final);
    }
    Start();
    EXPECT_EQ(ModeInUse(NewPipeline()), BuildMode::Final) << "the next process finds the final programs";
    EXPECT_EQ(runtime.RunBackgroundWork(), 0u);
}

TEST_P(BackgroundBuildTest, TheRuntimeMayRunTheBuildAtOnce) {
    runtime.background = Background::RunAtOnce;
    const AnyPipeline pipeline = NewPipeline();
    ModeInUse(pipeline);
    EXPECT_EQ(ModeInUse(pipeline), BuildMode::Final);
}

TEST_P(BackgroundBuildTest, ThereIsNoQuickBuildIfNoTwinCanFollow) {
    app->device.SetBackgroundProcessingMode(2);
    EXPECT_EQ(ModeInUse(NewPipeline()), BuildMode::Final);
    runtime.shaderCache.clear();
    Start(sim::FrontEnd().With(sim::BlockWord::ProductFamily, 3081));
    EXPECT_EQ(ModeInUse(NewPipeline()), BuildMode::Final);
    EXPECT_EQ(runtime.RunBackgroundWork(), 0u);
}

TEST_P(BackgroundBuildTest, AFailedBuildCostsOnlyTheTwin) {
    enum BuildFailure { Refused, Discarded, CompilerFails };
    for (const BuildFailure buildFailure : {Refused, Discarded, CompilerFails}) {
        SCOPED_TRACE(buildFailure);
        const AnyPipeline pipeline = NewPipeline();
        runtime.background = buildFailure == Refused ? Background::Refuse : Background::Keep;
        ModeInUse(pipeline);
        runtime.background = Background::Keep;
        sim::Compiler().onCall = [](unsigned) { throw std::runtime_error("from the module"); };
        EXPECT_EQ(buildFailure == Discarded ? runtime.DiscardBackgroundWork() : runtime.RunBackgroundWork(),
                  buildFailure == Refused ? 0u : 1u);
        sim::Compiler().onCall = nullptr;
        EXPECT_EQ(ModeInUse(pipeline), BuildMode::Quick);
        EXPECT_EQ(runtime.RunBackgroundWork(), 0u) << "it is not tried again";
    }
}

TEST_P(BackgroundBuildTest, NothingIsBuiltForADestroyedPipelineState) {
    ModeInUse(NewPipeline());
    sim::Compiler().onCall = [](unsigned slot) { ADD_FAILURE() << "slot " << slot; };
    EXPECT_EQ(runtime.RunBackgroundWork(), 1u);
    sim::Compiler().onCall = nullptr;
}

TEST_P(BackgroundBuildThreads, DestructionWaitsForARunningBuild) {
    AnyPipeline pipeline = NewPipeline();
    ModeInUse(pipeline);
    std::latch hasBegun(1);
    std::atomic<bool> isFirstCall = true, isDestroyed = false;
    sim::Compiler().onCall = [&](unsigned) {
        if (!isFirstCall.exchange(false)) return;
        hasBegun.count_down();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        EXPECT_FALSE(isDestroyed);
    };
    std::thread worker([this] { runtime.RunBackgroundWork(); });
    hasBegun.wait();
    pipeline.state.reset();
    isDestroyed = true;
    worker.join();
    sim::Compiler().onCall = nullptr;
}

TEST_P(BackgroundBuildThreads, ManyUsersAskForOneTwinAndAllFindIt) {
    const AnyPipeline pipeline = NewPipeline();
    const auto& state = BRIVO::ObjectFromHandle<BRIVO::PipelineState>(pipeline.state->Handle());
    std::vector<std::jthread> users;
    for (int i = 0; i < 4; ++i) {
        users.emplace_back([&] {
            while (state.TwinOrSelf().CurrentBuildMode() != BuildMode::Final) std::this_thread::yield();
        });
    }
    std::size_t builds = 0;
    while (builds == 0) builds += runtime.RunBackgroundWork();
    users.clear();
    EXPECT_EQ(builds + runtime.RunBackgroundWork(), 1u);
}

const auto KindName = [](const auto& kind) { return kind.param ? "Graphics" : "Compute"; };
INSTANTIATE_TEST_SUITE_P(Both, BackgroundBuildTest, testing::Bool(), KindName);
INSTANTIATE_TEST_SUITE_P(Both, BackgroundBuildThreads, testing::Bool(), KindName);

}  // namespace
}  // namespace state_test
