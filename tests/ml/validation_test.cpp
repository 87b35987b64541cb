#include <gmock/gmock.h>

#include <map>
#include <random>

#include "tests/ml/descriptions.h"

// What creation accepts, before any kernel is chosen.

namespace ml_test {
namespace {

using enum ActivationFunction;
using testing::ElementsAre;

constexpr HRESULT Unsupported = DXGI_ERROR_UNSUPPORTED;
constexpr auto Managed = TensorFlags::Managed;
constexpr auto Transpose = MatrixTransform::Transpose;
constexpr MlHardware Modern{1270, 15, 1, true, 16}, OldPlatform{33, 12, 1, true, 16},
    OldFamily{1270, 12, 1, true, 16};

template <class Description>
struct Case {
    const char* what;
    HRESULT result;
    void (*change)(Description&);
    MlHardware hardware = Modern;
};

template <class Description>
void ExpectResults(Description (*import)(const CreationRequest&), const Description& valid,
                   std::initializer_list<Case<Description>> cases) {
    for (const Case<Description>& each : cases) {
        Description description = valid;
        each.change(description);
        const std::vector<u8> bytes = BytesOf(description);
        EXPECT_EQ(Guard([&] { import({bytes.data(), bytes.size(), false, each.hardware}); }), each.result)
            << each.what;
    }
}

template <class Description>
void SetType(Description& description, TensorDataType type) {
    description.Attributes.Precision = type;
    for (const Tensor* tensor : description.Tensors()) {
        if (tensor != nullptr) const_cast<Tensor*>(tensor)->DataType = type;
    }
}

TEST(MetaCommandValidation, TheFastPathForDenseTensorsGivesTheSameResult) {
    std::mt19937 random(7);
    const auto oneOf = [&](std::initializer_list<u64> values) {
        return values.begin()[random() % values.size()];
    };
    std::map<HRESULT, int> answers;
    for (int round = 0; round < 5000; ++round) {
        const auto side = [&] { return static_cast<u32>(oneOf({1, 1, 2, 5})); };
        const char* const transposes[] = {"NN", "NT", "TN", "TT"};
        GemmCreateDesc given = DescribeGemm({side(), side(), side(), transposes[random() % 4],
                                             random() % 4 == 0 ? Half : Float, random() % 2 == 0});
        for (u64 changes = random() % 3; changes > 0; --changes) {
            Tensor* const tensors[] = {&given.ADesc, &given.BDesc, &given.CDesc, &given.OutputDesc};
            Tensor& tensor = *tensors[random() % 4];
            const std::size_t i = random() % 4;
            u64* const fields[] = {&tensor.Size[i], &tensor.Stride[i], &tensor.StrideAlignment[i],
                                   &tensor.DimensionCount};
            *fields[random() % 4] = oneOf({0, 0, 1, 2, 3, 5, 1ull << 30, 1ull << 31, 1ull << 63});
        }
        const std::vector<u8> bytes = BytesOf(given);

        const HRESULT expected = Guard([&] {
            RefuseUnless(AllTensors(given.Tensors(), IsTensorStrideAligned));
            FillAllPackedStrides(given);
            FoldGemmVectorTranspose(given);
            ThrowIfFailed(ValidateGemmDesc(given));
        });
        GemmCreateDesc imported;
        ASSERT_EQ(Guard([&] { imported = ImportGemmDesc({bytes.data(), bytes.size(), false, Modern}); }),
                  expected)
            << round;
        ASSERT_TRUE(Failed(expected) || BytesOf(imported) == BytesOf(given)) << round;
        ++answers[expected];
    }
    for (const HRESULT answer : {S_OK, Unsupported, E_INVALIDARG}) EXPECT_GT(answers[answer], 100);
}

// clang-format off
TEST(MetaCommandValidation, Gemm) {
    ExpectResults(ImportGemmDesc, DescribeGemm({5, 7, 3, "NN", Float, true}), {
        {"as it is", S_OK, [](auto&) {}},
        {"softmax", Unsupported, [](auto& d) { d.Attributes.Activation = Activated(Softmax); }},
        {"an absent softmax", S_OK, [](auto& d) { d.Attributes.Activation = {Activated(Softmax), 1}; }},
        {"a flat softplus", Unsupported, [](auto& d) { d.Attributes.Activation = Activated(Softplus, 0.5f); }},
        {"a softplus of no steepness", S_OK, [](auto& d) { d.Attributes.Activation = Activated(Softplus, NAN); }},
        {"halves", S_OK, [](auto& d) { SetType(d, Half); }},
        {"halves without C", Unsupported, [](auto& d) { SetType(d, Half), d.CDesc.IsNull = 1; }},
        {"transposed halves", Unsupported, [](auto& d) { d = DescribeGemm({5, 7, 3, "TN", Half, true}); }},
        {"transposed halves times a column", Unsupported, [](auto& d) { d = DescribeGemm({5, 1, 3, "TN", Half}); }},
        {"integers", Unsupported, [](auto& d) { SetType(d, TensorDataType::Uint32); }},
        {"C of another type", Unsupported, [](auto& d) { d.CDesc.DataType = Half; }},
        {"only B transposed", Unsupported, [](auto& d) { d = DescribeGemm({5, 7, 3, "NT"}); }},
        {"no transform", Unsupported, [](auto& d) { d.Attributes.ATransform = MatrixTransform{2}; }},
        {"channels", Unsupported, [](auto& d) { d = DescribeGemm({.channels = 2}); }},
        {"a batch", Unsupported, [](auto& d) { d = DescribeGemm({.batch = 2}); }},
        {"broadcast A", Unsupported, [](auto& d) { d.ADesc.Stride[2] = 0; }},
        {"broadcast C", S_OK, [](auto& d) { d.CDesc.Stride[2] = 0; }},
        {"broadcast C with gaps", Unsupported, [](auto& d) { d.CDesc.Stride = {0, 0, 0, 2}; }},
        {"broadcast C, transposed A", Unsupported, [](auto& d) { d = DescribeGemm({5, 7, 3, "TN", Float, true}), d.CDesc.Stride[2] = 0; }},
        {"C in descending order", Unsupported, [](auto& d) { d.CDesc.Stride[0] = 1; }},
        {"gaps in a row", Unsupported, [](auto& d) { d.BDesc.Stride = {42, 42, 14, 2}; }},
        {"columns first", Unsupported, [](auto& d) { d.OutputDesc.Stride = {35, 35, 1, 5}; }},
        {"a stride off its alignment", Unsupported, [](auto& d) { d.CDesc.StrideAlignment[2] = 2; }},
        {"three dimensions", Unsupported, [](auto& d) { d.ADesc.DimensionCount = 3, d.Attributes.ATransform = Transpose; }},
        {"a managed output", Unsupported, [](auto& d) { d.OutputDesc.Flags = Managed; }},
        {"an empty operand is reported before a missing kernel", E_INVALIDARG, [](auto& d) { d = DescribeGemm({5, 7, 3, "NT"}), d.BDesc.Size[0] = 0; }},
        {"B too short", E_INVALIDARG, [](auto& d) { d.BDesc.Size[2] = 2; }},
        {"C of one row", E_INVALIDARG, [](auto& d) { d.CDesc.Size[2] = 1; }},
        {"one B for a batch", E_INVALIDARG, [](auto& d) { d = DescribeGemm({1, 7, 3, "NT", Float, false, 2}), d.BDesc.Size[0] = 1; }},
        {"more elements than kernels can count", Unsupported, [](auto& d) { d = DescribeGemm({1 << 16, 1 << 15, 2}); }},
    });
}

TEST(MetaCommandValidation, Convolution) {
    constexpr auto MakeNhwc = [](ConvolutionCreateDesc& d) { d = DescribeConvolution({1, 4, 8, 8}, 4, 3, Float, Nhwc); };
    constexpr auto MakeHalfNhwc = [](ConvolutionCreateDesc& d) { d = DescribeConvolution({1, 4, 8, 8}, 4, 3, Half, Nhwc); };
    constexpr auto MakeGrouped = [](ConvolutionCreateDesc& d) {
        d = DescribeConvolution({1, 4, 20, 20}, 4, 17, Float, Nhwc);
        d.Attributes.GroupCount = 4;
        d.Attributes.Activation = Activated(Softmax);
    };
    ExpectResults(ImportConvolutionDesc, DescribeConvolution(), {
        {"as it is", S_OK, [](auto&) {}, OldPlatform},
        {"a true convolution", Unsupported, [](auto& d) { d.Attributes.Mode = ConvolutionMode::Convolution; }},
        {"backward", Unsupported, [](auto& d) { d.Attributes.Direction = ConvolutionDirection::Backward; }},
        {"hardmax", Unsupported, [](auto& d) { d.Attributes.Activation = Activated(Hardmax); }},
        {"bytes", Unsupported, [](auto& d) { SetType(d, TensorDataType::Uint8); }},
        {"an empty bias", Unsupported, [](auto& d) { d.BiasDesc.Size[1] = 0; }},
        {"a hundred dimensions", Unsupported, [](auto& d) { d.OutputDesc.DimensionCount = 100; }},
        {"a managed input", Unsupported, [](auto& d) { d.InputDesc.Flags = Managed; }},
        {"no alignment", Unsupported, [](auto& d) { d.BiasDesc.StrideAlignment[0] = 0; }},
        {"16 x 16", S_OK, [](auto& d) { d = DescribeConvolution({1, 3, 20, 20}, 4, 16); }},
        {"17 x 3", Unsupported, [](auto& d) { d.FilterDesc = Packed({4, 3, 17, 3}); }},
        {"output padding", Unsupported, [](auto& d) { d.Attributes.OutputPadding[1] = 1; }},
        {"to NHWC", S_OK, [](auto& d) { d.OutputDesc = Packed({1, 4, 8, 8}, Float, Nhwc); }, OldPlatform},
        {"halves to NHWC, as the query offers", S_OK, [](auto& d) { d.OutputDesc = Packed({1, 4, 8, 8}, Float, Nhwc), SetType(d, Half); }},
        {"NHWC on an old platform", Unsupported, MakeNhwc, OldPlatform},
        {"NHWC on an old family", S_OK, MakeNhwc, OldFamily},
        {"NHWC halves on an old family", Unsupported, MakeHalfNhwc, OldFamily},
        {"NHWC halves", S_OK, MakeHalfNhwc},
        {"no groups", Unsupported, [](auto& d) { d.Attributes.GroupCount = 0; }},
        {"groups in NCHW", Unsupported, [](auto& d) { d.Attributes.GroupCount = 3; }},
        {"groups, with any filter and activation", S_OK, MakeGrouped},
        {"groups on an old platform", Unsupported, MakeGrouped, {33, 15}},
    });
}

TEST(MetaCommandValidation, Pooling) {
    ExpectResults(ImportPoolingDesc, DescribePooling(), {
        {"as it is", S_OK, [](auto&) {}, OldPlatform},
        {"NHWC", S_OK, [](auto& d) { d = DescribePooling(Nhwc); }},
        {"NHWC on an old platform", Unsupported, [](auto& d) { d = DescribePooling(Nhwc); }, OldPlatform},
        {"integers", Unsupported, [](auto& d) { SetType(d, TensorDataType::Int16); }},
        {"a broadcast output", Unsupported, [](auto& d) { d.OutputDesc.Stride[3] = 0; }},
        {"a managed output", Unsupported, [](auto& d) { d.OutputDesc.Flags = Managed; }},
        {"a stride off its alignment", Unsupported, [](auto& d) { d.InputDesc.StrideAlignment[2] = 3; }},
    });
}

TEST(MetaCommandValidation, Mvn) {
    ExpectResults(ImportMvnDesc, DescribeMvn(), {
        {"a managed scale", S_OK, [](auto& d) { d.ScaleDesc.Flags = Managed; }},
        {"an old family", Unsupported, [](auto&) {}, OldFamily},
        {"switched off", Unsupported, [](auto&) {}, {1270, 15}},
        {"across channels", Unsupported, [](auto& d) { d.Attributes.CrossChannel = 1; }},
        {"log softmax", Unsupported, [](auto& d) { d.Attributes.Activation = Activated(LogSoftmax); }},
        {"NHWC", Unsupported, [](auto& d) { d.OutputDesc = Packed({2, 3, 4, 5}, Float, Nhwc); }},
        {"a broadcast bias", Unsupported, [](auto& d) { d.BiasDesc.Stride[1] = 0; }},
        {"an empty scale", Unsupported, [](auto& d) { d.ScaleDesc.Size[0] = 0; }},
        {"a managed input", Unsupported, [](auto& d) { d.InputDesc.Flags = Managed; }},
    });
}

TEST(MetaCommandValidation, Lstm) {
    ExpectResults(ImportLstmDesc, DescribeLstm(), {
        {"as it is", S_OK, [](auto&) {}},
        {"an old family", Unsupported, [](auto&) {}, OldFamily},
        {"halves", Unsupported, [](auto& d) { SetType(d, Half); }},
        {"bind flags", Unsupported, [](auto& d) { d.Attributes.BindFlags = 1; }},
        {"a peephole", Unsupported, [](auto& d) { d.PeepholeDesc = Present(Packed({1, 1, 1, 12})); }},
        {"lengths", Unsupported, [](auto& d) { d.SequenceLengthsDesc = Present(Packed({1, 1, 1, 2}, TensorDataType::Uint32)); }},
        {"managed weights", Unsupported, [](auto& d) { d.WeightDesc.Flags = Managed; }},
        {"no alignment", Unsupported, [](auto& d) { d.InputDesc.StrideAlignment[3] = 0; }},
        {"two directions, weights for one", Unsupported, [](auto& d) { d.Attributes.Direction = LstmDirection::Bidirectional; }},
        {"no place for the hidden state", Unsupported, [](auto& d) { d.SequenceOutputDesc = Absent(); }},
    });
}
// clang-format on

template <class Description, class LegacyDescription>
Description ImportLegacy(Description (*import)(const CreationRequest&), const LegacyDescription& legacy) {
    return import({&legacy, sizeof legacy, true, Modern});
}

TEST(MetaCommandValidation, FirstGuidsGiveTheSameDescriptions) {
    const PoolingCreateDesc pooling = DescribePooling();
    EXPECT_EQ(BytesOf(ImportLegacy(ImportPoolingDesc, Legacy(pooling))), BytesOf(pooling));

    ConvolutionCreateDesc given = DescribeConvolution(), expected = given;
    given.FilterDesc.Flags = given.BiasDesc.Flags = Managed;
    expected.FilterDesc.Flags = expected.BiasDesc.Flags = TensorFlags::Static;
    EXPECT_EQ(BytesOf(ImportLegacy(ImportConvolutionDesc, Legacy(given))), BytesOf(expected));
}

TEST(Tensors, HaveTheLayoutOfTheirStrides) {
    using enum TensorLayout;
    const struct {
        u64 dimensions;
        PerDimension size, stride;
        TensorLayout layout;
        PerDimension filled;  // the strides that are filled in; empty if none
        bool isGemmCompatible;
    } cases[] = {
        {4, {2, 3, 4, 5}, {60, 20, 5, 1}, Nchw, {}, true},
        {4, {2, 3, 4, 5}, {72, 24, 6, 1}, Nchw, {}, false},
        {4, {2, 3, 4, 5}, {60, 1, 15, 3}, Nhwc, {}, true},
        {4, {2, 3, 4, 5}, {64, 1, 16, 3}, Nhwc, {}, false},
        {4, {2, 3, 4, 5}, {60, 5, 15, 1}, Nhcw, {}, false},
        {4, {1, 3, 4, 5}, {0, 0, 5, 1}, Other, {}, false},
        {4, {1, 3, 4, 1}, {0, 4, 1, 0}, Nchw, {12, 4, 1, 1}, true},
        {4, {1, 3, 1, 5}, {0, 1, 0, 3}, Nhwc, {15, 1, 15, 3}, true},
        {5, {1, 2, 3, 4, 5}, {0, 1, 40, 10, 2}, Nhwc, {120, 1, 40, 10, 2}, true},
        {5, {2, 2, 3, 4, 5}, {120, 5, 40, 10, 1}, Nhcw, {}, false},
        {2, {2, 3}, {3, 1}, Other, {}, false},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(testing::PrintToString(each.stride));
        TensorShape tensor{Float, {}, each.dimensions, each.size, each.stride};
        EXPECT_EQ(GetTensorLayout(tensor), each.layout);
        FillPackedTensorStrides(tensor);
        EXPECT_EQ(tensor.Stride, each.filled != PerDimension{} ? each.filled : each.stride);
        EXPECT_EQ(IsConvTensorGemmCompatible(tensor), each.isGemmCompatible);
    }
}

TEST(Tensors, AConvolutionIsAProductOfFiltersAndWindows) {
    const GemmCreateDesc gemm = BuildGemmDescFromConvDesc(DescribeConvolution({2, 3, 5, 6}, 4));
    EXPECT_THAT(gemm.ADesc.Size, ElementsAre(1, 2, 4, 27, 0));
    EXPECT_THAT(gemm.BDesc.Stride, ElementsAre(1620, 810, 30, 1, 0));
    EXPECT_THAT(gemm.OutputDesc.Size, ElementsAre(1, 2, 4, 30, 0));
    EXPECT_EQ(gemm.CDesc.Size, gemm.OutputDesc.Size);
    EXPECT_THAT(gemm.CDesc.Stride, ElementsAre(0, 0, 1, 0, 0));
}

TEST(Activations, KeepOnlyTheParametersThatTheyTake) {
    EXPECT_EQ(DecodeOptionalActivation({Activated(Linear, 2, 3), 1}), (Activation{None, 0, 0}));
    EXPECT_EQ(DecodeOptionalActivation(Activated(Relu, 2, 3)), (Activation{Relu, 0, 0}));
    EXPECT_EQ(DecodeOptionalActivation(Activated(LeakyRelu, 2, 3)), (Activation{LeakyRelu, 2, 0}));
    EXPECT_EQ(DecodeOptionalActivation(Activated(ScaledTanh, 2, 3)), (Activation{ScaledTanh, 2, 3}));
}

}  // namespace
}  // namespace ml_test
