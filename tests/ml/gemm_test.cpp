#include "sim/modules/kernel_compiler_control.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"

namespace ml_test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using enum TensorFlags;

class GemmTest : public MlTest {
  protected:
    // Runs the product and compares it with the reference. Returns its only dispatch.
    sim::Dispatch ExpectRightProduct(const GemmCreateDesc& gemm, bool isLegacy = false) {
        Operation operation =
            isLegacy ? Create(sim::guid::LegacyGemm, Legacy(gemm)) : Create(sim::guid::Gemm, gemm);
        if (operation.Result() != S_OK) throw std::runtime_error("The product is refused.");
        const TensorData a = operation.Input("A", gemm.ADesc), b = operation.Input("B", gemm.BDesc);
        const TensorData c = operation.Input("C", gemm.CDesc),
                         output = operation.Output("Output", gemm.OutputDesc);
        if (gemm.Attributes.Beta == 0) std::ranges::fill(operation.Bytes("C"), 0xFF);
        const std::vector<sim::Dispatch> dispatches = InitializeAndExecute(operation);
        ExpectElements(output, GemmReference(gemm, a, b, c));
        EXPECT_EQ(dispatches.size(), 1u);
        return dispatches.at(0);
    }
};

GemmCreateDesc Scaled(GemmCreateDesc gemm, f32 alpha = -0.75f, f32 beta = 1.5f) {
    gemm.Attributes.Alpha = alpha;
    gemm.Attributes.Beta = beta;
    return gemm;
}

// One product for each kernel that an application can reach, and for each way to reach it.
struct Route {
    const char* name;
    Product product;
    const char* kernel;
    std::array<u32, 3> groups;
};
const Route Routes[] = {
    {"Plain", {65, 64, 32}, "orvexblas_gemm_buffer_NN\n", {2, 3, 1}},
    {"OddSizes", {37, 35, 19}, "orvexblas_gemm_buffer_NN\n", {2, 2, 1}},
    {"RowTimesMatrix", {1, 33, 5}, "orvexblas_gemm_buffer_NN\n", {2, 1, 1}},
    {"ColumnTimesRow", {9, 6, 1}, "orvexblas_gemm_buffer_NN\n", {1, 1, 1}},
    {"TransposedRowTimesRow", {9, 6, 1, "TN"}, "orvexblas_gemm_buffer_NN\n", {1, 1, 1}},
    {"WholeTiles", {32, 64, 16}, "orvexblas_gemm_buffer_NNsp", {2, 1, 1}},
    {"TransposedA", {33, 37, 17, "TN"}, "orvexblas_gemm_buffer_TN", {2, 2, 1}},
    {"TransposedATimesColumn", {11, 1, 6, "TN"}, "orvexblas_gemm_buffer_TN", {1, 1, 1}},
    {"TransposedBoth", {10, 35, 18, "TT"}, "orvexblas_gemm_buffer_TT", {2, 1, 1}},
    {"Half", {35, 67, 17, "NN", Half}, "GemmGenericNN_4x4x8_hhx", {2, 2, 1}},
    {"MatrixTimesColumn", {9, 1, 70}, "gemv_N_subgroup1x64_ff_SIMD16", {1, 9, 1}},
    {"MatrixTimesTransposedRow", {9, 1, 15, "NT"}, "gemv_N_subgroup1x64_ff_SIMD16", {1, 9, 1}},
    {"RowTimesColumn", {1, 1, 33}, "gemv_N_subgroup1x64_ff_SIMD16", {1, 1, 1}},
    {"OneElement", {1, 1, 1, "TT"}, "gemv_N_subgroup1x64_ff_SIMD16", {1, 1, 1}},
    {"RowsTimesTransposedMatrices",
     {1, 5, 21, "NT", Float, false, 2, 3},
     "gemv_N_subgroup1x64_ff_SIMD16",
     {1, 5, 6}},
    {"HalfMatrixTimesColumn", {7, 1, 67, "NN", Half}, "gemv_N_subgroup1x64Odd_hh_SIMD16", {1, 7, 1}},
    {"HalfRowsTimesTransposedMatrices",
     {1, 3, 19, "NT", Half, false, 3, 2},
     "gemv_N_subgroup1x64Odd_hh_SIMD16",
     {1, 3, 6}},
};

class GemmRouteTest : public GemmTest, public testing::WithParamInterface<Route> {};

TEST_P(GemmRouteTest, GivesTheProduct) {
    Product product = GetParam().product;
    const bool needsC = product.type == Half && product.m != 1 && product.n != 1;
    product.hasC = needsC;
    const sim::Dispatch dispatch = ExpectRightProduct(DescribeGemm(product));
    EXPECT_THAT(sim::KernelCompiler().last.code, HasSubstr(GetParam().kernel));
    EXPECT_THAT(dispatch.groups, testing::ElementsAreArray(GetParam().groups));
}

TEST_P(GemmRouteTest, ScalesAndAddsCWhereverTheOperandsLie) {
    Product product = GetParam().product;
    product.hasC = true;
    product.gap = 3;
    for (const std::string_view managed : {"", "ABC", "A", "B", "BC"}) {
        SCOPED_TRACE(testing::Message() << "managed: " << managed);
        GemmCreateDesc gemm = Scaled(DescribeGemm(product));
        gemm.ADesc.Flags = managed.find('A') != managed.npos ? Managed : Static;
        gemm.BDesc.Flags = managed.find('B') != managed.npos ? Managed : None;
        gemm.CDesc.Flags = managed.find('C') != managed.npos ? Managed : None;
        ExpectRightProduct(gemm);
    }
}

INSTANTIATE_TEST_SUITE_P(, GemmRouteTest, testing::ValuesIn(Routes),
                         [](const auto& row) { return row.param.name; });

TEST_F(GemmTest, AppliesEachActivation) {
    for (const MetaCommandOptionalActivation& activation : AllActivations()) {
        SCOPED_TRACE(ActivationFunctionName(activation.Code()));
        GemmCreateDesc gemm = DescribeGemm({9, 9, 9});
        gemm.Attributes.Activation = activation;
        ExpectRightProduct(gemm);
    }
}

TEST_F(GemmTest, ActivatesVectorsAndHalvesToo) {
    for (const Product& product : {Product{20, 1, 9}, Product{9, 9, 9, "NN", Half, true}}) {
        GemmCreateDesc gemm = DescribeGemm(product);
        gemm.Attributes.Activation = Activated(ActivationFunction::LeakyRelu, 0.00001f);
        ExpectRightProduct(gemm);
    }
}

TEST_F(GemmTest, TakesAnInfiniteParameterOfAnActivation) {
    GemmCreateDesc gemm = DescribeGemm();
    gemm.Attributes.Activation = Activated(ActivationFunction::ThresholdedRelu, -INFINITY, NAN);
    ExpectRightProduct(gemm);
}

TEST_F(GemmTest, BroadcastsC) {
    const std::pair<Product, Index> cases[] = {
        {{9, 11, 4}, {0, 0, 0, 1}},
        {{9, 11, 4}, {0, 0, 2, 0}},
        {{9, 11, 4}, {0, 0, 0, 0}},
        {{9, 1, 4}, {0, 0, 0, 0}},
        {{9, 11, 4, "NN", Half}, {0, 0, 1, 0}},
    };
    for (const auto& [product, strides] : cases) {
        SCOPED_TRACE(testing::PrintToString(strides));
        GemmCreateDesc gemm = Scaled(DescribeGemm(product));
        gemm.CDesc = Present(Strided({1, 1, product.m, product.n}, strides, product.type));
        ExpectRightProduct(gemm);
    }
}

TEST_F(GemmTest, DoesNotReadCWithABetaOfZero) {
    ExpectRightProduct(Scaled(DescribeGemm({.hasC = true}), 1, 0));
}

TEST_F(GemmTest, FillsInTheStridesOfDimensionsOfOne) {
    GemmCreateDesc gemm = DescribeGemm({6, 1, 5});
    gemm.ADesc = Strided({1, 1, 6, 5}, {0, 0, 5, 1});
    gemm.BDesc = Strided({1, 1, 5, 1}, {0, 0, 1, 0});
    gemm.OutputDesc = Strided({1, 1, 6, 1}, {0, 0, 1, 0});
    ExpectRightProduct(gemm);
}

TEST_F(GemmTest, ReadsTransposedColumnsWithGapsInTheirBatch) {
    GemmCreateDesc gemm = DescribeGemm({1, 4, 6, "TT", Float, false, 2, 3});
    gemm.ADesc = Strided({2, 3, 6, 1}, {40, 9, 1, 1});
    ExpectRightProduct(gemm);
}

TEST_F(GemmTest, TheFirstGuidReadsManagedOperandsWhereTheyAre) {
    GemmCreateDesc gemm = Scaled(DescribeGemm({9, 5, 6, "TN", Float, true}));
    gemm.ADesc.Flags = gemm.BDesc.Flags = gemm.CDesc.Flags = Managed;
    ExpectRightProduct(gemm, true);
    EXPECT_EQ(Create(sim::guid::LegacyGemm, Legacy(DescribeGemm({5, 1, 3, "NN", Half}))).Result(),
              DXGI_ERROR_UNSUPPORTED);
}

TEST_F(GemmTest, ReportsTheSizesOfItsResources) {
    constexpr u64 NoAnswer = sim::MetaCommand::NoAnswer;
    const auto sizes = [](const Operation& operation, Stage stage, u32 count) {
        std::vector<u64> answers;
        for (u32 i = 0; i < count; ++i) answers.push_back(operation.Command().RequiredSize(stage, i));
        return answers;
    };
    GemmCreateDesc gemm = DescribeGemm({2, 20, 50});
    gemm.ADesc.Flags = gemm.BDesc.Flags = Managed;
    gemm.CDesc = {WithFlags(gemm.OutputDesc, Managed), 1};
    const Operation managed = Create(sim::guid::Gemm, gemm);
    EXPECT_THAT(sizes(managed, Stage::Initialization, 6), ElementsAre(400, 4000, 0, 448 + 4032, 0, NoAnswer));
    EXPECT_THAT(sizes(managed, Stage::Execution, 7), ElementsAre(400, 4000, 0, 160, 448 + 4032, 0, NoAnswer));
    EXPECT_THAT(sizes(managed, Stage::Creation, 1), ElementsAre(NoAnswer));
    EXPECT_THAT(sizes(managed, Stage{3}, 1), ElementsAre(NoAnswer));

    const Operation halves = Create(sim::guid::Gemm, DescribeGemm({3, 1, 5, "NN", Half, true}));
    EXPECT_THAT(sizes(halves, Stage::Execution, 6), ElementsAre(32, 12, 8, 8, 0, 0));
    const Operation legacy = Create(sim::guid::LegacyGemm, Legacy(gemm));
    EXPECT_THAT(sizes(legacy, Stage::Initialization, 2), ElementsAre(0, NoAnswer));
}

TEST_F(GemmTest, KeepsCThenAThenBInThePersistentResource) {
    GemmCreateDesc gemm = DescribeGemm({3, 5, 11, "NN", Half, true});
    gemm.ADesc.Flags = gemm.BDesc.Flags = gemm.CDesc.Flags = Managed;
    Operation operation = Create(sim::guid::Gemm, gemm);
    const TensorData a = operation.Input("A", gemm.ADesc), b = operation.Input("B", gemm.BDesc);
    const TensorData c = operation.Input("C", gemm.CDesc);
    EXPECT_EQ(Initialize(operation).size(), 3u);
    for (const auto& [source, offset] : {std::pair{c, 0}, {a, 64}, {b, 192}}) {
        const TensorData kept(source.Shape(), operation.Bytes("Persistent").subspan(offset));
        ExpectElements(kept, [&](const Index& index) { return Expected{source(index)}; });
    }
}

TEST_F(GemmTest, GivesItsKernelsTheirOptions) {
    GemmCreateDesc gemm = Scaled(DescribeGemm({64, 64, 32}), 1, 0);
    ASSERT_EQ(Create(sim::guid::Gemm, gemm).Result(), S_OK);
    EXPECT_EQ(
        sim::KernelCompiler().last.options,
        " -DSUB_GROUP_SIZE=8 -DFP16_UNIT_USED=0 -DLWG_WIDTH=8 -DLWG_DEPTH=1 -DC_TERM=0 -DALPHA=1 -DBETA=0"
        " -DC_TERM_X_VALUE_BROADCASTED=0");

    gemm = Scaled(DescribeGemm({4, 1, 3, "NN", Float, true}), NAN, NAN);
    gemm.Attributes.Activation = Activated(ActivationFunction::Linear, 0.00001f, 1.23456789f);
    ASSERT_EQ(Create(sim::guid::Gemm, gemm).Result(), S_OK);
    EXPECT_EQ(sim::KernelCompiler().last.options,
              " -DACTIVATION_FUNCTION_LINEAR -DNL_M=1e-05 -DNL_N=1.23457 -DC_TERM=1 -DALPHA=0 -DBETA=1");
}

TEST_F(GemmTest, MutationsAreRefusedOrHarmless) {
    std::vector<std::vector<u8>> valid, validLegacy;
    for (const Product& product :
         {Product{}, Product{32, 32, 16}, Product{6, 9, 4, "TN"}, Product{6, 9, 4, "TT"},
          Product{6, 9, 4, "NN", Half}, Product{9, 1, 4}, Product{1, 9, 4, "NT", Float, true, 2, 3}}) {
        GemmCreateDesc gemm = Scaled(DescribeGemm(product));
        gemm.CDesc = Present(WithFlags(gemm.OutputDesc, Managed));
        gemm.BDesc.Flags = Managed;
        valid.push_back(BytesOf(gemm));
        validLegacy.push_back(BytesOf(Legacy(gemm)));
    }
    ExpectMutationsRefusedOrHarmless(sim::guid::Gemm, valid, 1000);
    ExpectMutationsRefusedOrHarmless(sim::guid::LegacyGemm, validLegacy, 200);
}

TEST_F(GemmTest, FailuresLeaveNothing) {
    GemmCreateDesc gemm = DescribeGemm();
    gemm.BDesc.Flags = Managed;
    ExpectFailuresLeaveNothing(sim::guid::Gemm, BytesOf(gemm));
}

}  // namespace
}  // namespace ml_test
