#include "sim/modules/kernel_compiler_control.h"
#include "sim/modules/plugin_control.h"
#include "tests/ml/convolutions.h"

namespace ml_test {
namespace {

using enum TensorFlags;
using Reorder = sim::PluginSettings::Reorder;

class PluginConvolutionTest : public ConvolutionFixture {
  protected:
    PluginConvolutionTest() { RestartOn({1272}); }

    static Layer ForPlugin(Layer layer = {}) {
        layer.layout = layer.outputLayout = Nhwc;
        if (layer.filter == None) layer.filter = Static;
        return layer;
    }
    // All layers here are padded. Only the driver's own kernels need a temporary resource for that.
    bool RunsOnPlugin(const Layer& layer) {
        return ExpectRightConvolution(DescribeLayer(layer)).temporaryBytes == 0;
    }

    sim::PluginControl& plugin = sim::Plugin();
};

TEST_F(PluginConvolutionTest, RunsItsKernelsWhereverTheTensorsLie) {
    const struct {
        const char* what;
        Reorder reorder;
        bool precompiles;
        Layer layer;
        u64 persistentBytes;
    } cases[] = {
        {"halves, copied", Reorder::None, false, {.type = Half}, 256},
        {"copied after the bias", Reorder::None, false, {.bias = Managed}, 64 + 448},
        {"reordered first", Reorder::First, false, {.type = Half, .bias = Managed}, 0},
        {"reordered last, with a static bias", Reorder::Last, false, {.filter = Managed, .bias = Static}, 0},
        {"a binary", Reorder::Last, true, {.bias = Static}, 0},
        {"a binary without bias", Reorder::None, true, {.filter = Managed}, 448},
        {"groups",
         Reorder::First,
         false,
         {.input = {2, 6, 9, 7},
          .window = {3, 2},
          .start = {2, 0},
          .end = {0, 1},
          .stride = {2, 1},
          .dilation = {1, 3},
          .groups = 2,
          .filterLayout = Nhwc,
          .filter = Managed,
          .bias = Managed,
          .activation = Activated(ActivationFunction::LeakyRelu, 0.25f)},
         0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.what);
        plugin.reorder = each.reorder;
        plugin.precompiles = each.precompiles;
        const Outcome outcome = ExpectRightConvolution(DescribeLayer(ForPlugin(each.layer)));
        EXPECT_EQ(outcome.temporaryBytes, 0u);
        EXPECT_EQ(plugin.liveAnswers, 0u);
        if (each.reorder == Reorder::None) {
            EXPECT_EQ(outcome.persistentBytes, each.persistentBytes);
        }
    }
}

TEST_F(PluginConvolutionTest, IsToldTheConvolution) {
    plugin.onAnswer = [](auto& kernels) { kernels.clear(); };
    const Layer layer{.input = {2, 6, 20, 30},
                      .filters = 8,
                      .window = {3, 4},
                      .start = {1, 2},
                      .end = {3, 4},
                      .stride = {2, 3},
                      .dilation = {1, 5},
                      .groups = 2,
                      .type = Half,
                      .bias = Static,
                      .activation = Activated(ActivationFunction::Linear, 2, 0.5f)};
    EXPECT_EQ(Create(sim::guid::Convolution, DescribeLayer(ForPlugin(layer))).Result(),
              DXGI_ERROR_UNSUPPORTED);
    const siblings::QnetConvolutionDesc& told = plugin.convolutions.at(0);
    EXPECT_THAT((base::Load<std::array<u64, 23>>(&told)),
                testing::ElementsAre(2, 2, 2, 6, 20, 30, 2, 8, 11, 7, 4, 3, 3, 4, 8, 1, 2, 3, 4, 2, 3, 0, 4));
    EXPECT_THAT((base::Load<std::array<u32, 12>>(&told, 184)),
                testing::ElementsAre(0, 1, 1, 1, 1, 20, 7, 2, 20, 0x40000000, 0x3F000000, 127));
}

TEST_F(PluginConvolutionTest, GetsOnlyTheActivationsThatItSupports) {
    using enum ActivationFunction;
    std::vector<ActivationFunction> taken;
    for (const MetaCommandOptionalActivation& activation : AllActivations()) {
        SCOPED_TRACE(ActivationFunctionName(activation.Code()));
        if (RunsOnPlugin(ForPlugin({.activation = activation}))) taken.push_back(activation.Code());
    }
    EXPECT_THAT(taken, testing::ElementsAre(Elu, LeakyRelu, Linear, ParameterizedRelu, Relu, ScaledElu,
                                            ScaledTanh, Sigmoid, Tanh));
}

TEST_F(PluginConvolutionTest, TheDriversOwnKernelsRunWhenItsAnswerIsUnusable) {
    using Answer = std::vector<sim::PluginKernel>;
    const std::pair<const char*, void (*)(Answer&)> cases[] = {
        {"no kernels", [](Answer& kernels) { kernels.clear(); }},
        {"only the reorder", [](Answer& kernels) { kernels.pop_back(); }},
        {"a convolution without work-items", [](Answer& kernels) { kernels.back().localSize[1] = 0; }},
        {"a reorder without work-items", [](Answer& kernels) { kernels.front().localSize[0] = 0; }},
        {"too many weights", [](Answer& kernels) { kernels.front().reorderedWeightBytes = ~u64{0}; }},
    };
    plugin.reorder = Reorder::First;
    for (const auto& [what, damage] : cases) {
        plugin.onAnswer = damage;
        EXPECT_FALSE(RunsOnPlugin(ForPlugin())) << what;
    }
    plugin.onAnswer = nullptr;
    plugin.precompiles = true;
    EXPECT_FALSE(RunsOnPlugin(ForPlugin({.bias = Managed})))
        << "a binary cannot find the filter after the bias";
}

TEST_F(PluginConvolutionTest, TheLastKernelOfAKindThatCanBeDispatchedRuns) {
    plugin.onAnswer = [](auto& kernels) {
        sim::PluginKernel replaced = kernels.back(), idle = kernels.back();
        replaced.text = "no kernel";
        idle.localSize[0] = 0;
        kernels.insert(kernels.begin(), replaced);
        kernels.push_back(idle);
    };
    EXPECT_TRUE(RunsOnPlugin(ForPlugin()));
}

TEST_F(PluginConvolutionTest, TakesGroupsWithAManagedBiasFromTheFirstGuid) {
    plugin.reorder = Reorder::Last;
    const Layer layer{.input = {1, 4, 8, 8}, .groups = 2, .filter = Managed, .bias = Managed};
    ExpectRightConvolution(DescribeLayer(ForPlugin(layer)), true);
}

TEST_F(PluginConvolutionTest, IsNotAskedForWhatItCannotAddressOrKeep) {
    for (const Layer& layer : {ForPlugin({.gap = 1}), ForPlugin({.bias = None}), Layer{.layout = Nhwc}})
        EXPECT_FALSE(RunsOnPlugin(layer));
    EXPECT_TRUE(plugin.convolutions.empty());
}

TEST_F(PluginConvolutionTest, WithoutItOnlyGroupsAreRefused) {
    plugin.missingExports = {"GetConvolutionAlt"};
    EXPECT_FALSE(RunsOnPlugin(ForPlugin()));

    plugin.missingExports = {};
    machine.UninstallModule(siblings::QnetPluginModule);
    RestartOn({1272});
    EXPECT_FALSE(RunsOnPlugin(ForPlugin()));
    EXPECT_EQ(Create(sim::guid::Convolution, DescribeLayer(ForPlugin({.input = {1, 4, 8, 8}, .groups = 2})))
                  .Result(),
              DXGI_ERROR_UNSUPPORTED);
}

TEST_F(PluginConvolutionTest, ItsAnswerIsReleasedWhenAKernelDoesNotCompile) {
    plugin.onAnswer = [](auto& kernels) { kernels.back().text = "no kernel"; };
    EXPECT_EQ(Create(sim::guid::Convolution, DescribeLayer(ForPlugin())).Result(), E_FAIL);
    EXPECT_NE(sim::KernelCompiler().TakeErrors(), "");
    EXPECT_EQ(plugin.liveAnswers, 0u);
}

}  // namespace
}  // namespace ml_test
