#include <thread>

#include "sim/modules/kernel_compiler_control.h"
#include "sim/modules/plugin_control.h"
#include "tests/ml/pooling.h"

namespace ml_test {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::SizeIs;

class PluginPoolingTest : public PoolingTest {
  protected:
    using Call = sim::PluginSettings::Call;
    using Answer = std::vector<sim::PluginKernel>;

    // Runs the pooling, and returns whether the kernel was the plug-in's.
    bool TakesPluginKernel(const PoolingCreateDesc& pooling = DescribePooling(Nhwc)) {
        ExpectRightPooling(pooling);
        return sim::KernelCompiler().last.code.find("pooling_gpu") == std::string::npos;
    }
    void ThrowAt(Call call) {
        plugin.onCall = [=](Call each) {
            if (each == call) throw std::runtime_error("The plug-in fails.");
        };
    }

    sim::PluginControl& plugin = sim::Plugin();
};

TEST_F(PluginPoolingTest, IsSetUpOnceAndToldEachOperation) {
    const Windows windows{
        PoolingFunction::Average, {2, 3, 7, 9}, {3, 4}, {2, 3}, {1, 2}, {0, 3}, false, Half, Nhwc, Nchw};
    EXPECT_TRUE(TakesPluginKernel(DescribeWindows(windows)));
    EXPECT_TRUE(TakesPluginKernel());

    ASSERT_THAT(plugin.engines, SizeIs(1));
    const auto& [name, engineWord, version, extensions] = plugin.engines[0];
    EXPECT_EQ(std::tuple(name, engineWord, version, extensions.size()),
              std::tuple(" Tovrine", 8u, "0.0.0.0", 1438u));

    using Words = std::array<u64, 22>;
    const auto pair = [](u64 low, u64 high) { return low | high << 32; };
    Words words = std::bit_cast<Words>(plugin.poolings.at(0));
    words.back() = static_cast<u32>(words.back());
    EXPECT_EQ(words, (Words{pair(2, 1), 2, 3, 7, 9, 2, 3, 3, 4,          3,           4,
                            2,          3, 1, 2, 0, 3, 1, 0, pair(1, 1), pair(20, 5), 1023}));
}

TEST_F(PluginPoolingTest, RunsItsBinaries) {
    plugin.precompiles = true;
    EXPECT_TRUE(TakesPluginKernel());
    EXPECT_THAT(sim::KernelCompiler().last.options,
                HasSubstr(" -DCL_BIN=1 -DLWS_SIZE_X=4 -DLWS_SIZE_Y=1 -DLWS_SIZE_Z=1"));
}

TEST_F(PluginPoolingTest, IsNotAskedWhatItCannotDo) {
    for (const Windows& windows : {Windows{}, Windows{.function = PoolingFunction::L2, .inputLayout = Nhwc},
                                   Windows{.inputLayout = Nhwc, .gap = 1}})
        EXPECT_FALSE(TakesPluginKernel(DescribeWindows(windows)));
    Restart(sim::FrontEnd().With(sim::BlockWord::PlatformCode, 1271));
    EXPECT_FALSE(TakesPluginKernel());
    EXPECT_THAT(plugin.engines, IsEmpty());
}

TEST_F(PluginPoolingTest, TheDriversKernelReplacesWhateverItLacks) {
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"no engine", [&] { plugin.missingExports = {"SetEngine"}; }},
        {"no pooling", [&] { plugin.missingExports = {"GetPoolingAlt"}; }},
        {"the engine throws", [&] { ThrowAt(Call::SetEngine); }},
        {"the query throws", [&] { ThrowAt(Call::Query); }},
        {"no kernel", [&] { plugin.onAnswer = [](Answer& answer) { answer.clear(); }; }},
        {"an empty group", [&] { plugin.onAnswer = [](Answer& answer) { answer[0].localSize[1] = 0; }; }},
        {"no module", [&] { machine.UninstallModule(siblings::QnetPluginModule); }},
    };
    for (const auto& [what, damage] : cases) {
        SCOPED_TRACE(what);
        Restart();
        damage();
        EXPECT_FALSE(TakesPluginKernel());
        EXPECT_EQ(plugin.Problems(), "");
        plugin.Reset();
    }
}

TEST_F(PluginPoolingTest, IsNotTriedAgainOnceItWasUnusable) {
    plugin.missingExports = {"SetEngine"};
    EXPECT_FALSE(TakesPluginKernel());
    plugin.missingExports.clear();
    EXPECT_FALSE(TakesPluginKernel());
}

TEST_F(PluginPoolingTest, ItsExportsAreLookedUpUntilTheyAreFound) {
    plugin.missingExports = {"GetPoolingAlt"};
    EXPECT_FALSE(TakesPluginKernel());
    plugin.missingExports.clear();
    EXPECT_TRUE(TakesPluginKernel());
    plugin.missingExports = {"GetPoolingAlt", "ReleaseMemory"};
    EXPECT_TRUE(TakesPluginKernel());
    EXPECT_EQ(plugin.liveAnswers, 0u);
}

TEST_F(PluginPoolingTest, WorksEvenIfItsReleaseThrowsOrIsMissing) {
    ThrowAt(Call::Release);
    EXPECT_TRUE(TakesPluginKernel());
    Restart();
    plugin.missingExports = {"ReleaseMemory"};
    EXPECT_TRUE(TakesPluginKernel());
    EXPECT_EQ(std::exchange(plugin.liveAnswers, 0), 1u);
}

TEST_F(PluginPoolingTest, ItsLastUsableKernelIsTaken) {
    plugin.onAnswer = [](Answer& answer) {
        answer.resize(3, answer[0]);
        answer[0].globalSize[0] = answer[2].localSize[0] = 0;
    };
    EXPECT_TRUE(TakesPluginKernel());
}

TEST_F(PluginPoolingTest, OtherOptionsMissTheCache) {
    sim::ProvideShaderCache(app->device);
    const auto compilesOfOne = [&] {
        EXPECT_EQ(Create(sim::guid::Pooling, DescribePooling(Nhwc)).Result(), S_OK);
        return sim::KernelCompiler().compiles.exchange(0);
    };
    EXPECT_EQ(compilesOfOne(), 1u);
    EXPECT_EQ(compilesOfOne(), 0u);
    plugin.onAnswer = [](Answer& answer) { answer[0].options += " -DUPDATED"; };
    EXPECT_EQ(compilesOfOne(), 1u);
}

TEST_F(PluginPoolingTest, ItsAnswerIsReleasedWhateverFails) {
    ExpectFailuresLeaveNothing(sim::guid::Pooling, BytesOf(DescribePooling(Nhwc)));
}

using PluginThreadsTest = PluginPoolingTest;

TEST_F(PluginThreadsTest, TheFirstCreationsShareOneSetUp) {
    const PoolingCreateDesc pooling = DescribePooling(Nhwc);
    std::vector<std::jthread> threads;
    for (int i = 0; i < 4; ++i) {
        threads.emplace_back([&] {
            EXPECT_EQ(sim::MetaCommand(app->device, sim::guid::Pooling, &pooling, sizeof pooling).Result(),
                      S_OK);
        });
    }
    threads.clear();
    EXPECT_THAT(plugin.engines, SizeIs(1));
    EXPECT_THAT(plugin.poolings, SizeIs(4));
}

}  // namespace
}  // namespace ml_test
