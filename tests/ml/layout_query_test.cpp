#include "ml/convolution/record.h"
#include "ml/gemm/kernel_choice.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/mutation.h"
#include "tests/ml/operation.h"

namespace ml_test {
namespace {

namespace guid = sim::guid;
using testing::Each;
using testing::ElementsAre;
using Words = std::vector<u64>;

constexpr u64 Alignment = 48, Any = ~u64{0}, Untouched = 0xABABABABABABABAB;
constexpr u32 MetaCommandCaps = 1068;

sim::FrontEnd OnPlatform(u32 platformCode, u32 productFamily = 15) {
    using enum sim::BlockWord;
    return sim::FrontEnd()
        .With(PlatformCode, platformCode)
        .With(ProductFamily, productFamily)
        .With(TensorAlignment, Alignment);
}

// The records are read by their offsets here, as an application does.
class LayoutQueryTest : public sim::ApplicationTest {
  protected:
    static constexpr std::size_t Max = 16, BlockWords = 13;

    LayoutQueryTest() : ApplicationTest(OnPlatform(1270)) {}

    HRESULT Ask(const ddi::MetaCommandQueryData& query) {
        ddi::MetaCommandQueryData data = query;
        const ddi::GetCapsArguments arguments{MetaCommandCaps, nullptr, &data, sizeof data};
        return app->adapter.Call(&ddi::AdapterTable::GetCaps, &arguments);
    }

    // Each candidate proposes layouts, with one digit for each tensor: 0 for NCHW, 1 for NHCW, 2 for NHWC.
    // Returns the indices of the candidates that the driver offers, with a '!' after those that it prefers.
    template <class Description>
    std::string Query(const ddi::Guid& id, const Description& description,
                      const std::vector<std::string>& candidates, u64 claimedCount = 0) {
        const std::size_t tensors = description.Tensors().size();
        std::vector<u8> input(sizeof(u64) * (Max * tensors + 1));
        for (std::size_t i = 0; i < candidates.size() * tensors; ++i)
            base::Store<u64>(input.data(), sizeof(u64) * i, candidates[i / tensors].at(i % tensors) - '0');
        base::Store<u64>(input.data(), input.size() - sizeof(u64), std::max(claimedCount, candidates.size()));
        std::ranges::copy(BytesOf(description), std::back_inserter(input));
        recordWords_ = 2 + BlockWords * tensors;
        output_.assign(Max * recordWords_ + 1, Untouched);

        sim::TakeAllocationCount();
        EXPECT_EQ(Ask({id, input.data(), input.size(), output_.data(), output_.size() * sizeof(u64)}), S_OK);
        EXPECT_EQ(sim::TakeAllocationCount(), 0u);
        std::string answer;
        for (u64 i = 0; i < output_.back(); ++i) {
            const u64 support = output_.at(i * recordWords_);
            answer += std::to_string(output_[i * recordWords_ + 1]) + (support == 0x2000   ? "! "
                                                                       : support == 0x1000 ? " "
                                                                                           : "? ");
        }
        return answer;
    }

    // Changes valid descriptions, and expects that creation accepts each that the query still offers.
    template <class Description>
    void ExpectOffersKept(const ddi::Guid& id, const std::string& layouts,
                          void (*create)(const CreationRequest&), std::initializer_list<Description> valid) {
        constexpr u32 Rounds = 2000;
        constexpr MlHardware Hardware{1270, 15, 1, true, Alignment};
        const Mutator mutator(sim::ParametersOf(app->device, id, Stage::Creation));
        u32 offers = 0;
        for (u32 seed = 0; seed < Rounds; ++seed) {
            std::vector<u8> bytes = BytesOf(valid.begin()[seed % valid.size()]);
            SCOPED_TRACE(mutator.Mutate(bytes, seed));
            auto description = ReadDescription<Description>(bytes.data());
            if (Query(id, ForQuery(description), {layouts}).empty()) continue;
            for (std::size_t i = 0; i < layouts.size(); ++i) {
                if (auto* tensor = const_cast<Tensor*>(description.Tensors()[i])) LayOut(*tensor, layouts[i]);
            }
            bytes = BytesOf(description);
            EXPECT_EQ(Guard([&] { create({bytes.data(), bytes.size(), false, Hardware}); }), S_OK);
            ++offers;
        }
        EXPECT_GT(offers, Rounds / 20);
        EXPECT_LT(offers, Rounds);
    }

    // What the last query wrote for a tensor.
    Words Block(std::size_t record, std::size_t tensor) const {
        const auto first = output_.begin() + record * recordWords_ + 2 + tensor * BlockWords;
        return {first, first + BlockWords};
    }
    // For each tensor, 'a' for any strides and 'p' for packed ones.
    std::string Strides(std::size_t record) const {
        std::string rules;
        for (std::size_t i = 0; i < recordWords_ / BlockWords; ++i)
            rules += Block(record, i)[8] == Any ? 'a' : 'p';
        return rules;
    }

  private:
    // Gives the tensor the layout that the query has offered, and no flags: the offer does not hold for
    // managed tensors.
    static void LayOut(Tensor& tensor, char layout) {
        const auto& size = tensor.Size;
        tensor =
            Packed({size[0], size[1], size[2], size[3]}, tensor.DataType, TensorLayout{u64(layout - '0')});
    }

    Words output_;
    std::size_t recordWords_ = 0;
};

TEST_F(LayoutQueryTest, Gemm) {
    GemmQueryDesc gemm = ForQuery(DescribeGemm());
    EXPECT_EQ(Query(guid::Gemm, gemm, {"2000", "0000", "0020", "0002"}), "1! 2 ");
    EXPECT_THAT(Block(0, 0), ElementsAre(4, 1, Alignment, 1, 1, 1, 1, 0, Any, Any, Any, Any, 0));
    EXPECT_THAT(Block(0, 1), ElementsAre(4, 1, Alignment, 1, 1, 1, 1, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(Block(0, 2), Each(0));
    EXPECT_EQ(Block(1, 3), Block(0, 0));
    EXPECT_THAT(Block(2, 0), Each(Untouched));

    gemm.CDesc = {Strided({1, 1, 5, 7}, {0, 0, 0, 1}), 0};
    EXPECT_EQ(Query(guid::Gemm, gemm, {"0020", "0000"}), "1! ");
    EXPECT_EQ(Block(0, 2)[1], 7u);
    gemm.ADesc.Stride = {15, 15, 3, 1};
    EXPECT_EQ(Query(guid::Gemm, gemm, {"0000"}), "");
}

TEST_F(LayoutQueryTest, Pooling) {
    PoolingQueryDesc pooling = ForQuery(DescribePooling());
    EXPECT_EQ(Query(guid::Pooling, pooling, {"00", "02", "20", "22"}), "3! 1 0! ");
    EXPECT_THAT((std::array{Strides(0), Strides(1), Strides(2)}), ElementsAre("pp", "ap", "aa"));
    StartOn(OnPlatform(1210));
    EXPECT_EQ(Query(guid::Pooling, pooling, {"22", "02", "00"}), "1! 2 ");
    pooling.OutputDesc.Flags = TensorFlags::Managed;
    EXPECT_EQ(Query(guid::Pooling, pooling, {"00"}), "");
}

TEST_F(LayoutQueryTest, MvnAndLstm) {
    MvnQueryDesc mvn = ForQuery(DescribeMvn());
    mvn.ScaleDesc.IsNull = 1;
    EXPECT_EQ(Query(guid::Mvn, mvn, {"0020", "0200", "0000"}), "1! 2 ");
    EXPECT_EQ(Strides(0), "apaa");

    // Creation refuses sequence lengths; the query does not.
    LstmQueryDesc lstm = ForQuery(DescribeLstm());
    lstm.SequenceLengthsDesc = ForQuery(Present(Packed({1, 1, 1, 2}, TensorDataType::Uint32)));
    EXPECT_EQ(Query(guid::Lstm, lstm, {"00020000000", "00000000000"}), "1! ");
    EXPECT_EQ(Strides(0), "aaapppappap");
    lstm.SequenceLengthsDesc.DimensionCount = 3;
    EXPECT_EQ(Query(guid::Lstm, lstm, {"00000000000"}), "");

    StartOn(sim::FrontEnd().Without(sim::Switch::MeanVarianceNormalization));
    EXPECT_EQ(Query(guid::Mvn, mvn, {"0000"}), "");
}

TEST_F(LayoutQueryTest, ConvolutionPrefersNhwcWhereAFastKernelTakesIt) {
    const std::string Plain = "0! 1 ", Winograd = "3! 1 2! 0 ", Packed = "3! 1 0 ";
    const auto as = [](ConvolutionCreateDesc convolution, auto change) {
        return change(convolution), convolution;
    };
    const auto withStaticFilter = [](auto& d) { d.FilterDesc.Flags = TensorFlags::Static; };
    const auto halves = [&](const Index& input, u64 side) {
        return as(DescribeConvolution(input, 32, side, Half), withStaticFilter);
    };
    const ConvolutionCreateDesc wide = DescribeConvolution({1, 64, 56, 56}, 64);
    const struct {
        const char* what;
        u32 platformCode;
        ConvolutionCreateDesc convolution;
        std::string answer;
    } cases[] = {
        {"Winograd", 33, wide, Winograd},
        {"Winograd before the plug-in", 1270, wide, Winograd},
        {"an activation that Winograd has", 33,
         as(wide, [](auto& d) { d.Attributes.Activation = Activated(ActivationFunction::Elu); }), Winograd},
        {"an activation that Winograd lacks", 33,
         as(wide, [](auto& d) { d.Attributes.Activation = Activated(ActivationFunction::Tanh); }), Plain},
        {"no padding", 33,
         as(wide, [](auto& d) { d.Attributes.StartPadding = d.Attributes.EndPadding = {}; }), Plain},
        {"a small image", 33, DescribeConvolution({1, 64, 13, 13}, 64), Plain},
        {"not square", 33, DescribeConvolution({1, 64, 56, 28}, 64), Plain},
        {"not square, many channels", 33, DescribeConvolution({1, 80, 56, 28}, 80), Winograd},
        {"four times the channels", 33, DescribeConvolution({1, 16, 56, 56}, 64), Plain},
        {"the plug-in", 1270, DescribeConvolution(), Packed},
        {"a 5 x 5 filter", 1270, DescribeConvolution({1, 3, 20, 20}, 4, 5), Plain},
        {"a 9 x 9 filter", 1270, DescribeConvolution({1, 3, 20, 20}, 4, 9), Plain},
        {"KZ, too large for the plug-in", 1274, halves({1, 16, 226, 226}, 3), Packed},
        {"a platform without KZ", 1272, halves({1, 16, 226, 226}, 3), Plain},
        {"a filter that changes", 1274, DescribeConvolution({1, 16, 226, 226}, 32, 3, Half), Plain},
        {"a batch too small for KZ", 1273, halves({2, 16, 256, 256}, 1), Plain},
        {"a batch large enough for KZ", 1273, halves({2, 16, 256, 257}, 1), Packed},
        {"groups", 1270, as(wide, [](auto& d) { d.Attributes.GroupCount = 2, d.FilterDesc.Size[1] = 32; }),
         "3! "},
        {"groups that do not divide", 1270, as(wide, [](auto& d) { d.Attributes.GroupCount = 3; }), ""},
        {"no groups", 1270, as(wide, [](auto& d) { d.Attributes.GroupCount = 0; }), ""},
        {"a 17 x 17 filter", 1270, DescribeConvolution({1, 3, 20, 20}, 4, 17), ""},
    };
    for (const auto& each : cases) {
        StartOn(OnPlatform(each.platformCode));
        EXPECT_EQ(Query(guid::Convolution, ForQuery(each.convolution),
                        {"0110", "0002", "2000", "2002", "1000", "0001"}),
                  each.answer)
            << each.what;
    }
    StartOn(OnPlatform(33, 12));
    EXPECT_EQ(Query(guid::Convolution, ForQuery(wide), {"2002"}), "");
}

TEST_F(LayoutQueryTest, ConvolutionReportsItsRequirementsForTensors) {
    EXPECT_EQ(
        Query(guid::Convolution, ForQuery(DescribeConvolution({1, 3, 5, 7}, 4, 3, Half)), {"2002", "0000"}),
        "0! 1 ");
    EXPECT_THAT(Block(0, 0), ElementsAre(4, 105, Alignment, 1, 1, 1, 2, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(Block(1, 0), ElementsAre(4, 120, Alignment, 1, 1, 2, 1, 0, Any, Any, Any, Any, 0));
    EXPECT_THAT((std::array{Strides(0), Strides(1)}), ElementsAre("pppp", "apaa"));

    EXPECT_EQ(Query(guid::Convolution, ForQuery(DescribeConvolution({1, 64, 56, 56}, 64)), {"2002"}), "0! ");
    EXPECT_EQ(Strides(0), "aapp");
}

TEST_F(LayoutQueryTest, StaysInsideTheCallersMemory) {
    const std::string all =
        Query(guid::Gemm, ForQuery(DescribeGemm()), std::vector<std::string>(Max, "0000"), 1000);
    EXPECT_THAT(all, testing::EndsWith(" 14 15 "));

    constexpr u64 Size = sizeof(u64) * (4 * Max + 1) + PackedSize<GemmQueryDesc>();
    Words input(Size / sizeof(u64)), output(6920 / sizeof(u64), Untouched);
    EXPECT_EQ(Ask({guid::Gemm, input.data(), Size - 1, output.data(), 6920}), E_INVALIDARG);
    EXPECT_EQ(Ask({guid::Gemm, input.data(), Size, output.data(), 6919}), E_INVALIDARG);
    EXPECT_EQ(Ask({guid::Gemm, nullptr, 0, output.data(), 0}), E_INVALIDARG);
    EXPECT_THAT(output, Each(Untouched));
    EXPECT_EQ(Ask({guid::Gemm, input.data(), 0, output.data(), 0}), S_OK);
    EXPECT_EQ(output.back(), 0u);
}

template <auto Import>
void Create(const CreationRequest& request) {
    Import(request);
}

void CreateConvolution(const CreationRequest& request) {
    PrepareConvolutionDesc(ImportConvolutionDesc(request));
}

void CreateGemm(const CreationRequest& request) {
    const GemmCreateDesc gemm = ImportGemmDesc(request);
    RefuseUnless(SelectMlKernelSource(gemm) || SelectGemmGenericKernel(gemm, GemmUse::MetaCommand));
}

TEST_F(LayoutQueryTest, CreationTakesWhatIsOffered) {
    for (const char* layouts : {"0000", "2002"})
        ExpectOffersKept(
            guid::Convolution, layouts, CreateConvolution,
            {DescribeConvolution({1, 64, 56, 56}, 64), DescribeConvolution({2, 16, 20, 20}, 32, 3, Half)});
    ExpectOffersKept(guid::Gemm, "0000", CreateGemm,
                     {DescribeGemm({5, 7, 3, "TN"}), DescribeGemm({1, 2, 3, "NN", Half, true}),
                      DescribeGemm({1, 5, 2, "NT", Half, true, 2, 3}), DescribeGemm({2, 1, 3, "NT", Half})});
    ExpectOffersKept(guid::Pooling, "00", Create<ImportPoolingDesc>, {DescribePooling()});
    ExpectOffersKept(guid::Mvn, "0000", Create<ImportMvnDesc>, {DescribeMvn()});
    ExpectOffersKept(guid::Lstm, "00000000000", Create<ImportLstmDesc>, {DescribeLstm()});
}

TEST_F(LayoutQueryTest, OnlyTheNewerGuidsCanBeQueried) {
    for (const auto& [asked, streams] : {std::pair<u64, u64>{3, 3}, {u64{1} << 32, 0xFFFFFFFF}}) {
        Words output(2);
        EXPECT_EQ(Ask({guid::DStorageCustom, &asked, sizeof asked, output.data(), 16}), S_OK);
        EXPECT_THAT(output, ElementsAre(streams, 4 * streams));
        EXPECT_EQ(Ask({guid::DStorageCustom, &asked, sizeof asked, output.data(), 8}), E_INVALIDARG);
    }
    Words input(1000), output(1000, Untouched);
    for (const ddi::Guid& id :
         {guid::LegacyConvolution, guid::LegacyGemm, guid::LegacyPooling, guid::Video, ddi::Guid{}})
        EXPECT_EQ(Ask({id, input.data(), 0, output.data(), 0}), E_INVALIDARG);
    StartOn(sim::FrontEnd().Without(sim::Switch::MetaCommands));
    EXPECT_EQ(Ask({guid::Convolution, input.data(), 0, output.data(), 0}), E_INVALIDARG);
    EXPECT_THAT(output, Each(Untouched));
}

}  // namespace
}  // namespace ml_test
