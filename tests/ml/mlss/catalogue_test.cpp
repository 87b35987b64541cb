#include <gmock/gmock.h>

#include "core/adapter.h"
#include "tests/fixture.h"
#include "tests/ml/mlss/selecting.h"

namespace ml_test {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<u32> KernelsWith(const MlssSettings& settings) {
    MlssKernelCatalogue catalogue;
    catalogue.BuildMlssKernelCatalogue(settings);
    std::vector<u32> ids;
    for (const MlssKernelEntry* entry : catalogue.Entries()) ids.push_back(static_cast<u32>(entry->Id));
    return ids;
}

TEST(MlssCatalogue, HasTheKernelsOfItsGpu) {
    const MlHardware tooEarly{.productFamily = 11}, between{.productFamily = 14};
    EXPECT_THAT(KernelsWith({&tooEarly}), IsEmpty());
    EXPECT_THAT(KernelsWith({&between}),
                ElementsAre(1, 7, 8, 10, 11, 12, 13, 14, 15, 16, 17, 18, 20, 21, 22, 23, 24));
    EXPECT_EQ(KernelsWith({&ModernGpu}).size(), 25u);
    EXPECT_EQ(Selecting(&tooEarly).KernelFor(DescribeGemm()), 0u);
}

TEST(MlssCatalogue, NamesTheFunctionOfEachText) {
    const Selecting selecting;
    for (const MlssKernelEntry* entry : selecting.registry.Catalogue().Entries()) {
        const std::string_view text = reinterpret_cast<const char*>(entry->Source().bytes.data());
        const std::string name(entry->EntryName);
        EXPECT_TRUE(text.find("void " + name + "(") != text.npos ||
                    text.find("KERNEL_NAME " + name + "\n") != text.npos)
            << name;
    }
}

// Compares the raw words, because the catalogue composes its capabilities of named values.
TEST(MlssCatalogue, HasTheseCapabilities) {
    const std::pair<std::vector<u32>, std::array<u32, 4>> rows[] = {
        {{1}, {0x001F1F00, 0x03FFFF01, 0x03030303, 0x00196DB6}},
        {{2}, {0x00001F00, 0x0301FF01, 0x01010101, 0x00096C26}},
        {{3}, {0x00001B00, 0x0301FF01, 0x02020202, 0x00116C26}},
        {{4, 5}, {0x00001B00, 0x03FFFF02, 0x01010101, 0x00086C06}},
        {{7, 8, 13, 14, 15}, {0x00100000, 0x01010101, 0x01010101, 0x01F4}},
        {{9}, {0, 0x01010101, 0x01010101, 0x01F6}},
        {{10}, {0, 0x01010101, 0x01010101, 0x01F5}},
        {{11}, {0, 0x01010101, 0x01010101, 0x01F3}},
        {{12}, {0x00100000, 0x01010101, 0x02020202, 0x02F4}},
        {{16}, {0x001F0000, 0x01010101, 0x01010101, 0x01C6}},
        {{17}, {0x001F0000, 0x01010101, 0x01010101, 0x01E6}},
        {{18}, {0x001F0000, 0x01010101, 0x02020202, 0x02C6}},
    };
    for (const auto& [ids, words] : rows) {
        for (const u32 id : ids)
            EXPECT_EQ((std::bit_cast<std::array<u32, 4>>(EntryOf(static_cast<KernelId>(id)).Caps)), words)
                << id;
    }
}

TEST(MlssCatalogue, KeepsOnlyTheKernelsThatAreForcedByName) {
    const Selecting selecting;
    const MlssKernelCatalogue& catalogue = selecting.registry.Catalogue();
    MlssSettings settings = CreateMlssSettings(&ModernGpu);
    catalogue.SetMlssKernelByType(settings, "gemm", "GemmGenericTN");
    catalogue.SetMlssKernelByType(settings, "gemm", "orvexblas_gemm_buffer_NN");  // not a display name
    catalogue.SetMlssKernelByType(settings, "Gemm", "GemmGenericNN");
    catalogue.SetMlssKernelByType(settings, "convolution", "Convolution_gpu_bfyx_gemm_like");
    EXPECT_EQ(settings.GemmKernelName, "orvexblas_gemm_buffer_NN");
    EXPECT_THAT(KernelsWith(settings), ElementsAre(2, 10, 20, 21, 22, 23, 24, 25, 26, 27));
}

TEST(MlssCatalogue, IsBuiltOnceAndOnlyByABuild) {
    const MlssSettings settings = CreateMlssSettings(&EarlyGpu);
    MlssSelectorRegistry registry;
    EXPECT_THAT(registry.Catalogue().ListMlssKernelNames("convolution"), ElementsAre("", "", "", "", "", ""));
    registry.BuildMlssSelectors(settings);
    EXPECT_NE(registry.SelectGemmShader(settings, DescribeGemm()), nullptr);

    registry.ClearMlssSelectors();
    EXPECT_EQ(registry.SelectGemmShader(settings, DescribeGemm()), nullptr);
    registry.BuildMlssSelectors(CreateMlssSettings(&ModernGpu));
    EXPECT_THAT(registry.Catalogue().ListMlssKernelNames("convolution"),
                ElementsAre("", "Convolution_gpu_bfyx_os_iyx_osv16", "", "", "", ""));
    EXPECT_EQ(registry.Catalogue().ListMlssKernelNames("gemm").size(), 13u);
    EXPECT_THAT(registry.Catalogue().ListMlssKernelNames("pooling"), IsEmpty());
}

using MlssOfAdapter = sim::SimulatorTest;

TEST_F(MlssOfAdapter, LosesItsSelectorsWhenTheAdapterCloses) {
    const MlssSettings settings = CreateMlssSettings(&ModernGpu);
    const sim::Driver staysLoaded;
    std::shared_ptr<MlssSelectorRegistry> registry;
    {
        const sim::Adapter adapter(runtime);
        registry = BRIVO::ObjectFromHandle<BRIVO::Adapter>(adapter.Handle()).mlssSelectors;
        EXPECT_EQ(registry->SelectGemmShader(settings, DescribeGemm()), nullptr);
        registry->BuildMlssSelectors(settings);
        EXPECT_NE(registry->SelectGemmShader(settings, DescribeGemm()), nullptr);
    }
    EXPECT_EQ(registry->SelectGemmShader(settings, DescribeGemm()), nullptr);
}

}  // namespace
}  // namespace ml_test
