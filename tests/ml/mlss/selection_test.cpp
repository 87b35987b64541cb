#include <gmock/gmock.h>

#include "tests/ml/mlss/selecting.h"

namespace ml_test {
namespace {

struct SelectionRow {
    const char* name;
    Operator description;
    u32 onModern, onEarly;  // the kernel's number; 0 for none
    std::vector<Setting> settings = {};
};

Layer Pointwise(u64 channels, u64 side, u64 filters, TensorFlags flags = TensorFlags::Static) {
    return {.input = {1, channels, side, side},
            .filters = filters,
            .window = {1, 1},
            .start = {0, 0},
            .filter = flags,
            .bias = Changing};
}

Layer ChannelsLastLayer(const Index& input, u64 filters) {
    return {.input = input, .filters = filters, .layout = Nhwc};
}

Setting Forced(u32 kernel) {
    return {"ForceConvolutionMetaCommandShader", kernel};
}

std::vector<SelectionRow> ConvolutionSelections() {
    using enum ActivationFunction;
    const Layer tunedAsProduct = Pointwise(64, 56, 128, TensorFlags::None);
    const Layer tunedAsGemmLike = Pointwise(16, 56, 64, TensorFlags::None);
    const Layer winograd = ChannelsLastLayer({1, 32, 20, 20}, 32);
    const Layer unpadded{.input = LargeImage, .filters = 64, .start = {0, 0}, .layout = Nhwc};
    return {
        {"untuned", Layer{}, 1, 1},
        {"half", Layer{.type = Half}, 1, 1},
        {"strided and dilated", Layer{.stride = {2, 3}, .dilation = {2, 1}}, 1, 1},
        {"NHWC output", Layer{.outputLayout = Nhwc}, 1, 1},
        {"half NHWC output", Layer{.type = Half, .outputLayout = Nhwc}, 0, 0},
        {"groups", Layer{.input = {1, 4, 8, 8}, .filters = 64, .groups = 2}, 0, 0},
        {"backward",
         Changed(Layer{}, [](auto& c) { c.Attributes.Direction = ConvolutionDirection::Backward; }), 0, 0},
        {"mixed types", Changed(Layer{}, [](auto& c) { c.FilterDesc.DataType = Half; }), 0, 0},
        {"other precision", Changed(Layer{}, [](auto& c) { c.Attributes.Precision = Half; }), 0, 0},
        {"static input", Changed(Layer{}, [](auto& c) { c.InputDesc.Flags = TensorFlags::Static; }), 0, 0},
        {"broadcast filter", Changed(Layer{}, [](auto& c) { c.FilterDesc.Stride[1] = 0; }), 1, 1},
        {"filter of 17", Layer{.window = {17, 17}, .start = {8, 8}}, 0, 0},

        {"GEMM-like", tunedAsGemmLike, 2, 1},
        {"GEMM-like, not tuned without bias",
         Changed(tunedAsGemmLike, [](auto& c) { c.BiasDesc.IsNull = 2; }), 1, 1},
        {"GEMM-like, broadcast bias", Changed(tunedAsGemmLike, [](auto& c) { c.BiasDesc.Stride = {}; }), 1,
         1},
        {"GEMM-like is slower", Pointwise(64, 56, 16, TensorFlags::None), 1, 1},
        {"GEMM-like has no x stride",
         Layer{.input = {1, 3, 227, 227}, .filters = 64, .start = {0, 0}, .stride = {2, 2}, .bias = Changing},
         1, 1},

        {"Winograd", winograd, 5, 0},
        {"Winograd to NCHW", Layer{.input = LargeImage, .filters = 64, .layout = Nhwc, .outputLayout = Nchw},
         5, 0},
        {"Winograd off", winograd, 0, 0, {{"EnableWinogradConvolution", 0}}},
        {"Winograd, half", Layer{.input = LargeImage, .filters = 64, .type = Half, .layout = Nhwc}, 0, 0},
        {"Winograd, tanh",
         Layer{.input = LargeImage, .filters = 64, .layout = Nhwc, .activation = Activated(Tanh)}, 5, 0},
        {"Winograd, leaky",
         Layer{.input = LargeImage, .filters = 64, .layout = Nhwc, .activation = Activated(LeakyRelu)}, 0, 0},
        {"Winograd, 24 filters", ChannelsLastLayer({1, 32, 20, 20}, 24), 0, 0, {NoHeuristics}},
        {"Winograd, 16 to 80", ChannelsLastLayer({1, 16, 20, 20}, 80), 0, 0},
        {"Winograd, unpadded", unpadded, 0, 0},
        {"Winograd, unpadded, anyway", unpadded, 5, 0, {NoHeuristics}},
        {"Winograd, gaps in the input it reads", WithGapsInInput(unpadded), 0, 0, {NoHeuristics}},
        {"Winograd, gaps in the output", Layer{.input = LargeImage, .filters = 64, .layout = Nhwc, .gap = 1},
         0, 0},

        {"product, tuned", tunedAsProduct, 8, 8},
        {"products off", tunedAsProduct, 1, 1, {{"EnableGemmbasedConvolution", 2}}},
        {"product, whole tiles", Layer{.input = LargeImage, .filters = 64}, 8, 8, {AnyShapeAsProduct}},
        {"product, 48 rows", Layer{.input = LargeImage, .filters = 48}, 7, 7, {AnyShapeAsProduct}},
        {"product, half", Layer{.type = Half}, 1, 1, {AnyShapeAsProduct}},
        {"product, two images", Layer{.input = {2, 64, 56, 56}, .filters = 64}, 1, 1, {AnyShapeAsProduct}},
        {"product, gaps", Layer{.gap = 1}, 1, 1, {AnyShapeAsProduct}},
        {"product, constant 3 x 3",
         Layer{.filter = TensorFlags::Managed},
         1,
         1,
         {AnyShapeAsProduct, NoHeuristics}},
        {"2x16x4", Pointwise(256, 28, 256), 15, 15},
        {"2x16 beyond the operators' limit", Pointwise(192, 28, 64), 14, 14},
        {"1x16", Pointwise(512, 14, 1024), 13, 13},
        {"no tile is faster", Pointwise(8, 4, 8), 1, 1},
        {"no tile is faster, anyway", Pointwise(8, 4, 8), 15, 15, {NoHeuristics}},
        {"tiles off", Pointwise(256, 28, 256), 1, 1, {{"EnableGemmbased1x1Convolution", 0}}},
        {"tiles off, misspelled", Pointwise(256, 28, 256), 15, 15, {{"enableGemmbased1x1Convolution", 0}}},

        {"direct forced", tunedAsProduct, 1, 1, {Forced(1)}},
        {"GEMM-like forced", tunedAsGemmLike, 2, 0, {Forced(2)}},
        {"7 forced", tunedAsProduct, 7, 7, {Forced(7)}},
        {"forced and unfit", Layer{}, 0, 0, {Forced(5)}},
        {"forced and off", winograd, 0, 0, {Forced(5), {"EnableWinogradConvolution", 0}}},
    };
}

std::vector<SelectionRow> ProductSelections() {
    const auto batched = [](u64 n, TensorDataType type) {
        return DescribeGemm({5, n, 3, "NN", type, false, 3});
    };
    const GemmCreateDesc withC = DescribeGemm({.hasC = true});
    const auto softplus = [&](f32 steepness) {
        return Changed(withC, [=](auto& g) {
            g.Attributes.Activation = Activated(ActivationFunction::Softplus, steepness);
        });
    };
    return {
        {"5 x 5 x 5", DescribeGemm({5, 5, 5}), 7, 7},
        {"whatever convolution is forced", withC, 7, 7, {Forced(3)}},
        {"whole tiles", DescribeGemm({64, 96, 48}), 8, 8},
        {"nearly whole tiles", DescribeGemm({64, 100, 48}), 7, 7},
        {"half", DescribeGemm({32, 32, 16, "NN", Half}), 12, 12},
        {"TN", DescribeGemm({.transposes = "TN"}), 10, 10},
        {"NT", DescribeGemm({.transposes = "NT"}), 0, 0},
        {"TT", DescribeGemm({.transposes = "TT"}), 11, 11},
        {"half TN", DescribeGemm({.transposes = "TN", .type = Half}), 0, 0},
        {"matrix times column", DescribeGemm({.n = 1}), 17, 17},
        {"half matrix times column", DescribeGemm({.n = 1, .type = Half}), 18, 18},
        {"transposed matrix times column", DescribeGemm({.n = 1, .transposes = "TN"}), 10, 10},
        {"row times transposed matrix", DescribeGemm({.m = 1, .transposes = "NT"}), 17, 17},
        {"row times matrix", DescribeGemm({.m = 1}), 7, 7},
        {"half row times matrix", DescribeGemm({.m = 1, .type = Half}), 12, 12},
        {"batch", batched(7, Float), 0, 0},
        {"batch, allowed", batched(7, Float), 7, 7, {ManyDispatches}},
        {"batch of columns", batched(1, Float), 17, 17},
        {"half batch of columns", batched(1, Half), 0, 0},
        {"half batch of columns, allowed", batched(1, Half), 12, 12, {ManyDispatches}},
        {"C for each row", Changed(withC, [](auto& g) { g.CDesc.Stride = {0, 0, 1, 0}; }), 7, 7},
        {"C for each column", Changed(withC, [](auto& g) { g.CDesc.Stride = {0, 0, 0, 1}; }), 0, 0},
        {"flat softplus", softplus(0.5f), 0, 0},
        {"softplus", softplus(1), 7, 7},
        {"static output", Changed(withC, [](auto& g) { g.OutputDesc.Flags = TensorFlags::Static; }), 0, 0},
    };
}

void ExpectSelections(const std::vector<SelectionRow>& rows) {
    for (const SelectionRow& row : rows) {
        EXPECT_EQ(Selecting(&ModernGpu, row.settings).KernelFor(row.description), row.onModern) << row.name;
        EXPECT_EQ(Selecting(&EarlyGpu, row.settings).KernelFor(row.description), row.onEarly)
            << row.name << ", early";
    }
}

TEST(MlssSelection, FindsTheKernelForAConvolution) {
    ExpectSelections(ConvolutionSelections());
}

TEST(MlssSelection, FindsTheKernelForAProduct) {
    ExpectSelections(ProductSelections());
}

TEST(MlssSelection, ProductsAreSwitchedOffWithoutANewBuild) {
    const Layer tuned = Pointwise(64, 56, 128, TensorFlags::None);
    Selecting selecting;
    EXPECT_EQ(selecting.KernelFor(tuned), 8u);
    SetEnableGemmbasedConvolution(selecting.settings, 0);
    EXPECT_EQ(selecting.KernelFor(tuned), 1u);
}

TEST(MlssSelection, WithoutAPlatformHasAllKernelsAndNoTunedProducts) {
    const Selecting selecting(nullptr);
    EXPECT_EQ(selecting.KernelFor(Layer{.input = LargeImage, .filters = 64, .layout = Nhwc}), 5u);
    EXPECT_EQ(selecting.KernelFor(Pointwise(64, 56, 128, TensorFlags::None)), 1u);
}

TEST(MlssSelection, RefusesWhatKernelsWouldGetWrong) {
    constexpr u64 Wraps = u64{1} << 32;
    const GemmCreateDesc product = DescribeGemm({.hasC = true});
    const auto allTypes = [](auto& description) {
        for (const Tensor* tensor : description.Tensors())
            const_cast<Tensor*>(tensor)->DataType = TensorDataType::Uint16;
    };
    const std::pair<const char*, Operator> cases[] = {
        {"five dimensions",
         Changed(product, [](auto& g) { g.ADesc.DimensionCount = 5, g.ADesc.Size[4] = 1; })},
        {"two dimensions",
         Changed(DescribeGemm({1, 7, 3, "TN"}), [](auto& g) { g.ADesc.DimensionCount = 2; })},
        {"countless dimensions", Changed(product, [](auto& g) { g.CDesc.DimensionCount = ~u64{0}; })},
        {"no rows", DescribeGemm({.m = 0})},
        {"rows that wrap", DescribeGemm({.m = Wraps + 5})},
        {"B too small", Changed(product, [](auto& g) { g.BDesc = Packed({1, 1, 2, 7}); })},
        {"gaps in a row of C", Changed(product, [](auto& g) { g.CDesc.Stride = {70, 70, 14, 2}; })},
        {"gaps in a transposed column", DescribeGemm({.m = 1, .transposes = "TN", .gap = 3})},
        {"a product of 16-bit integers", Changed(product, allTypes)},
        {"a convolution of 16-bit integers", Changed(Layer{.bias = Changing}, allTypes)},
        {"no groups", Changed(Layer{}, [](auto& c) { c.Attributes.GroupCount = 0; })},
        {"three axes", Changed(Layer{}, [](auto& c) { c.Attributes.DimensionCount = 3; })},
        {"an output without width", Changed(Layer{}, [](auto& c) { c.OutputDesc.DimensionCount = 3; })},
        {"a stride that wraps", Changed(Layer{}, [](auto& c) { c.Attributes.Stride[0] += Wraps; })},
        {"a pitch that wraps", Changed(Layer{}, [](auto& c) { c.InputDesc.Stride[0] = Wraps; })},
        {"too few filters", Changed(Layer{}, [](auto& c) { c.FilterDesc.Size[0] = 3; })},
        {"a padded copy of 4 GiB", Layer{.input = {1, 1024, 1022, 1022}, .filters = 1, .stride = {2, 2}}},
        {"reordered weights of 4 GiB",
         Layer{.input = {1, 1 << 26, 1, 1}, .filters = 1, .window = {1, 1}, .start = {0, 0}}},
    };
    const Selecting selecting;
    for (const auto& [name, description] : cases) EXPECT_EQ(selecting.KernelFor(description), 0u) << name;

    const Layer withColumnsOf4GiB{.input = {1, 128, 1024, 1024}, .filters = 64};
    EXPECT_EQ(Selecting(&ModernGpu, {AnyShapeAsProduct}).KernelFor(withColumnsOf4GiB), 1u);
}

// Mostly for the sanitizers: nothing may divide by 0, read outside an array or accept a huge size.
TEST(MlssSelection, SurvivesDamagedDescriptions) {
    constexpr u64 Values[] = {0,      1, 2, 3, 5, 6, 17, 1u << 16, 0x7FFFFFFF, u64{1} << 32, u64{1} << 63,
                              ~u64{0}};
    std::vector<SelectionRow> rows = ConvolutionSelections();
    std::ranges::copy(ProductSelections(), std::back_inserter(rows));
    const Selecting selecting(nullptr, {AnyShapeAsProduct, NoHeuristics, ManyDispatches});
    std::mt19937 random(1);
    u32 selected = 0;
    for (u32 i = 0; i < 30000; ++i) {
        Operator damaged = rows[i % rows.size()].description;
        std::visit(
            [&](auto& description) {
                for (u32 changes = 1 + random() % 3; changes-- > 0;) {
                    base::Store<u64>(&description,
                                     random() % (sizeof description / sizeof(u64)) * sizeof(u64),
                                     Values[random() % std::size(Values)]);
                }
            },
            damaged);
        const MlssShaderHandle shader = selecting.Select(damaged);
        if (shader == nullptr) continue;
        ++selected;
        const auto [x, y, z] = shader->GlobalSizes();
        ASSERT_TRUE(x != 0 && y != 0 && z != 0) << "round " << i;
    }
    EXPECT_GT(selected, 1000u);
}

}  // namespace
}  // namespace ml_test
