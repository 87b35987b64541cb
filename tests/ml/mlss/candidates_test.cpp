#include <gmock/gmock.h>

#include "tests/ml/mlss/selecting.h"

namespace ml_test {
namespace {

using Combination = LayoutCandidate<4>;
using CandidateWords = std::array<u64, 13>;

constexpr auto Nhcw = TensorLayout::Nhcw;
constexpr Combination AllPlanar{Nchw, Nchw, Nchw, Nchw}, ImagesLast{Nhwc, Nchw, Nchw, Nhwc};

template <class Description>
MlssCandidateList CandidatesFor(const Selecting& selecting, const Description& description,
                                const std::vector<Combination>& combinations, u64 extraCount = 0) {
    MlssQuery<Description> query{{.CandidateCount = combinations.size() + extraCount}, description};
    std::ranges::copy(combinations, query.Candidates);
    MlssCandidateList list;
    std::memset(&list, 0xCD, sizeof list);
    if constexpr (std::is_same_v<Description, GemmQueryDesc>) {
        selecting.registry.EnumerateGemmShaders(selecting.settings, query, list);
    } else {
        selecting.registry.EnumerateConvolutionShaders(selecting.settings, query, list);
    }
    return list;
}

std::vector<u64> OrderOf(const MlssCandidateList& list) {
    std::vector<u64> order;
    for (const MlssCandidate& candidate : std::span(list.Records, list.RecordCount)) {
        EXPECT_EQ(static_cast<u64>(candidate.Support), order.empty() ? 8192u : 4096u);
        order.push_back(candidate.CandidateIndex);
    }
    return order;
}

ConvolutionQueryDesc QueryOf(const Layer& layer) {
    return ForQuery(DescribeLayer(layer));
}

TEST(MlssCandidates, OfAConvolutionComeInTheOrderOfTheSelectors) {
    const std::vector<Combination> combinations = {
        AllPlanar, ImagesLast, {Nhcw, Nchw, Nchw, Nchw}, {Nchw, Nhcw, Nhcw, Nhwc}};
    const struct {
        const char* name;
        Layer layer;
        const MlHardware* gpu;
        std::vector<u64> order;
        std::vector<Setting> settings = {};
    } cases[] = {
        {"Winograd first", {.input = LargeImage, .filters = 64}, &ModernGpu, {1, 0, 3}},
        {"no Winograd", {.input = LargeImage, .filters = 64}, &EarlyGpu, {0, 3}},
        {"leaky",
         {.input = LargeImage, .filters = 64, .activation = Activated(ActivationFunction::LeakyRelu)},
         &ModernGpu,
         {0, 3}},
        {"half, GEMM-like", {.type = Half}, &ModernGpu, {0, 3}},
        {"half, direct", {.type = Half}, &EarlyGpu, {0}},
        {"half, strided", {.stride = {1, 2}, .type = Half}, &ModernGpu, {0}},
        {"softmax", {.activation = Activated(ActivationFunction::Softmax)}, &ModernGpu, {}},
        {"3 forced", {.type = Half}, &ModernGpu, {}, {{"ForceConvolutionMetaCommandShader", 3}}},
    };
    for (const auto& each : cases) {
        const Selecting selecting(each.gpu, each.settings);
        EXPECT_EQ(OrderOf(CandidatesFor(selecting, QueryOf(each.layer), combinations)), each.order)
            << each.name;
    }
}

TEST(MlssCandidates, OfAProductAreThoseThatAKernelReads) {
    const std::vector<Combination> combinations = {ImagesLast, {Nchw, Nchw, Nhwc, Nchw}, AllPlanar};
    const struct {
        Product product;
        std::vector<u64> order;
        std::vector<Setting> settings = {};
    } cases[] = {
        {{}, {1, 2}},
        {{.hasC = true}, {2}},
        {{.type = Half}, {1, 2}},
        {{.transposes = "NT"}, {}},
        {{.m = 1, .transposes = "NT"}, {1, 2}},
        {{.batch = 2}, {}},
        {{.batch = 2}, {1, 2}, {ManyDispatches}},
    };
    for (const auto& each : cases) {
        const Selecting selecting(&ModernGpu, each.settings);
        EXPECT_EQ(OrderOf(CandidatesFor(selecting, ForQuery(DescribeGemm(each.product)), combinations)),
                  each.order)
            << "case " << &each - cases;
    }
}

TEST(MlssCandidates, DescribeEachTensor) {
    constexpr u64 Any = ~u64{0};
    const auto words = [](const MlssCandidateList& list, u32 operand) {
        return std::bit_cast<CandidateWords>(list.Records[0].Tensors[operand]);
    };
    const MlssCandidateList winograd =
        CandidatesFor(Selecting(), QueryOf({.input = LargeImage, .filters = 64}), {ImagesLast});
    EXPECT_EQ(words(winograd, Operand::Input),
              (CandidateWords{64, 1, 16, 1, 1, 1, 1, 0, Any, Any, Any, Any}));
    EXPECT_EQ(words(winograd, Operand::Bias), CandidateWords{});
    EXPECT_EQ(words(winograd, Operand::Output), (CandidateWords{64, 1, 16, 1, 1, 1, 1}));

    const MlssCandidateList half =
        CandidatesFor(Selecting(nullptr), QueryOf({.type = Half}), {{Nchw, Nhcw, Nchw, Nhwc}});
    EXPECT_EQ(words(half, Operand::Input), (CandidateWords{64, 1, 0, 1, 1, 2, 1, 0, Any, Any, Any, Any}));
    EXPECT_EQ(words(half, Operand::Filter), (CandidateWords{64, 1, 0, 1, 1, 1, 1, 1, Any, Any, Any, Any}));
    EXPECT_EQ(words(half, Operand::Output), (CandidateWords{64, 1, 0, 1, 1, 1, 2, 0, Any, Any, Any, Any}));
}

TEST(MlssCandidates, AreNoneForAQueryThatIsWrong) {
    const Selecting selecting;
    const std::vector<Combination> sixteen(16, AllPlanar);
    EXPECT_EQ(CandidatesFor(selecting, QueryOf({}), sixteen).RecordCount, 16u);
    EXPECT_EQ(CandidatesFor(selecting, QueryOf({}), sixteen, 1).RecordCount, 0u);
    EXPECT_EQ(CandidatesFor(selecting, ForQuery(DescribeGemm()), sixteen, 1).RecordCount, 0u);

    ConvolutionQueryDesc withStrides = QueryOf({});
    withStrides.InputDesc.Stride[3] = 1;
    EXPECT_EQ(CandidatesFor(selecting, withStrides, sixteen).RecordCount, 0u);
    GemmQueryDesc sixDimensions = ForQuery(DescribeGemm());
    sixDimensions.BDesc.DimensionCount = 6;
    EXPECT_EQ(CandidatesFor(selecting, sixDimensions, sixteen).RecordCount, 0u);
}

}  // namespace
}  // namespace ml_test
