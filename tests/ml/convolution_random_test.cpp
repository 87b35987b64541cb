#include <random>

#include "tests/ml/convolutions.h"

// Each new shape takes a run of the compiler, so the tests use only a few.

namespace ml_test {
namespace {

class RandomLayers {
  public:
    explicit RandomLayers(u32 seed) : random_(seed) {}

    Layer AnyLayer() {
        Layer layer{.input = {Between(1, 2), Between(1, 5), Between(1, 12), Between(1, 20)},
                    .filters = Between(1, 20),
                    .window = PairBetween(1, 5),
                    .start = PairBetween(0, 2),
                    .end = PairBetween(0, 2),
                    .stride = PairBetween(1, 3),
                    .dilation = PairBetween(1, 2),
                    .type = OneOf({Float, Half}),
                    .layout = OneOf({Nchw, Nhwc}),
                    .outputLayout = OneOf({Nchw, Nhwc}),
                    .filterLayout = OneOf({Nchw, Nhwc}),
                    .filter = AnyFlags(),
                    .activation = AllActivations()[Between(0, AllActivations().size() - 1)],
                    .gap = OneOf<u64>({0, 0, 3})};
        if (Between(0, 3) != 0) layer.bias = AnyFlags();
        if (Between(0, 3) == 0) layer.start = layer.end = {};
        return layer;
    }

    Layer ForMask() {
        Layer layer =
            Dense({Between(1, 2), Between(1, 2), Between(33, 36), Between(33, 40)}, Between(1, 3), Nchw);
        layer.window = PairBetween(1, 4);
        layer.dilation = PairBetween(1, 3);
        for (const std::size_t axis : {0, 1}) {
            const u64 border = (layer.window[axis] - 1) * layer.dilation[axis];
            layer.start[axis] = Between(0, border);
            layer.end[axis] = border - layer.start[axis];
        }
        return layer;
    }

    Layer ForWinograd() {
        const u64 side = Between(14, 19);
        Layer layer = Dense({Between(1, 2), 16, side, side}, 16 * Between(1, 2), Nhwc);
        layer.type = Float;
        layer.end[0] = Between(1, 2);
        return layer;
    }

    Layer ForKz() {
        Layer layer = Dense({1, 16, Between(3, 4), Between(161, 180)}, 16 * Between(1, 3), Nhwc);
        const u64 side = OneOf<u64>({1, 3, 3}), padding = side == 3 ? Between(0, 1) : 0;
        layer.window = {side, side};
        layer.start = layer.end = {padding, padding};
        layer.type = Half;
        layer.outputLayout = Nhwc;
        layer.filter = OneOf({TensorFlags::Static, TensorFlags::Managed});
        return layer;
    }

  private:
    u64 Between(u64 least, u64 most) { return least + random_() % (most - least + 1); }
    Layer::Pair PairBetween(u64 least, u64 most) { return {Between(least, most), Between(least, most)}; }
    template <class Value>
    Value OneOf(std::initializer_list<Value> values) {
        return values.begin()[Between(0, values.size() - 1)];
    }
    TensorFlags AnyFlags() { return static_cast<TensorFlags>(Between(0, 2)); }

    Layer Dense(const Index& input, u64 filters, TensorLayout layout) {
        Layer layer = AnyLayer();
        layer.input = input;
        layer.filters = filters;
        layer.window = {3, 3};
        layer.stride = layer.dilation = {1, 1};
        layer.layout = layout;
        layer.activation = OneOf({NoActivation, Activated(ActivationFunction::Relu)});
        layer.gap = 0;
        return layer;
    }

    std::mt19937 random_;
};

class RandomConvolutionTest : public ConvolutionFixture {
  protected:
    // Returns how many layers were accepted.
    u32 ExpectRightOrRefused(GpuPlatform platform, Layer (RandomLayers::*choose)(), u32 count) {
        RestartOn(platform);
        u32 accepted = 0;
        for (u32 seed = 0; seed < count && !HasFailure(); ++seed) {
            SCOPED_TRACE("platform " + std::to_string(platform.platformCode) + ", seed " +
                         std::to_string(seed));
            RandomLayers layers(platform.platformCode + platform.productFamily * 100 + seed);
            const Layer layer = (layers.*choose)();
            if (const HRESULT result = Create(sim::guid::Convolution, DescribeLayer(layer)).Result();
                Failed(result)) {
                EXPECT_EQ(result, DXGI_ERROR_UNSUPPORTED);
                EXPECT_FALSE(IsOffered(sim::guid::Convolution, DescribeLayer(layer),
                                       {layer.layout, layer.filterLayout, Nchw, layer.outputLayout}));
                continue;
            }
            ExpectRightConvolution(DescribeLayer(layer), seed % 4 == 3);
            views->Clear();
            ++accepted;
        }
        return accepted;
    }
};

TEST_F(RandomConvolutionTest, SmallShapes) {
    EXPECT_THAT(ExpectRightOrRefused({33, 12}, &RandomLayers::AnyLayer, 16),
                testing::AllOf(testing::Gt(3u), testing::Lt(16u)));
    EXPECT_EQ(ExpectRightOrRefused({1272}, &RandomLayers::AnyLayer, 16), 16u);
}

TEST_F(RandomConvolutionTest, ShapesOfTheFastKernels) {
    EXPECT_EQ(ExpectRightOrRefused({33}, &RandomLayers::ForMask, 5), 5u);
    EXPECT_EQ(ExpectRightOrRefused({33}, &RandomLayers::ForWinograd, 5), 5u);
    EXPECT_EQ(ExpectRightOrRefused({1274}, &RandomLayers::ForKz, 6), 6u);
}

TEST_F(RandomConvolutionTest, MutationsAreRefusedOrHarmless) {
    using enum TensorFlags;
    RestartOn({1274});
    std::vector<std::vector<u8>> valid;
    for (const Layer& layer :
         {Layer{.filter = Managed, .bias = Managed}, Layer{.start = {}, .stride = {2, 2}, .type = Half},
          Layer{.input = {1, 1, 33, 33}, .filters = 1},
          Layer{.input = {1, 8, 16, 16}, .window = {1, 1}, .start = {}, .filter = Static, .bias = None},
          Layer{.input = {1, 16, 14, 14}, .filters = 16, .layout = Nhwc},
          Layer{.input = {1, 16, 2, 161}, .filters = 16, .type = Half, .layout = Nhwc, .filter = Static},
          Layer{.input = {1, 4, 5, 5}, .groups = 2, .layout = Nhwc, .filter = Managed, .bias = Managed}}) {
        valid.push_back(BytesOf(DescribeLayer(layer)));
    }
    ExpectMutationsRefusedOrHarmless(sim::guid::Convolution, valid, 200);
}

}  // namespace
}  // namespace ml_test
