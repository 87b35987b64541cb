#include "cmdlist/entry.h"
#include "ml/gemm/kernel_choice.h"
#include "ml/kernels/kernel_texts.h"
#include "ml/kernels/ml_kernel.h"
#include "tests/ml/descriptions.h"
#include "tests/ml/operation.h"

// Tests the GEMM kernels and selection rules that no application's GEMM reaches.

namespace ml_test {
namespace {

class GemmKernelTest : public MlTest {
  protected:
    template <class Constants>
    void ExpectRightProduct(const GemmCreateDesc& gemm, const KernelCode& code, const std::string& options,
                            const Constants& constants, ThreadGroups groups) {
        std::vector<TensorData> data;
        std::vector<u32> surfaces;
        for (const Tensor* tensor : gemm.Tensors()) {
            const auto [buffer, handle] = views->NewBuffer(tensor->PhysicalSizeInElements * sizeof(f32));
            data.emplace_back(*tensor, buffer->Bytes()).FillRandomly(static_cast<u32>(surfaces.size()));
            surfaces.push_back(static_cast<u32>(handle));
        }
        const MlKernel kernel(ObjectFromHandle<Device>(app->device.Handle()), code, options);
        const auto words = std::bit_cast<std::array<u32, sizeof constants / sizeof(u32)>>(constants);
        const sim::CommandList list = NewList();
        views->BindTo(list);
        BeginMetaCommandRecording(ListFromHandle(list.Handle()));
        RecordMlKernelDispatch(ListFromHandle(list.Handle()), kernel, {surfaces, words, groups});
        Run(list);
        ExpectElements(data[3], GemmReference(gemm, data[0], data[1], data[2]));
    }
};

GemmCreateDesc WithConstantA(u64 m, u64 n, u64 k) {
    GemmCreateDesc gemm = DescribeGemm({m, n, k, "NN", Float, true});
    gemm.ADesc.Flags = TensorFlags::Static;
    return gemm;
}

TEST_F(GemmKernelTest, MultipliesByATransposedMatrix) {
    const GemmCreateDesc gemm = DescribeGemm({131, 11, 7, "NT", Float, true, 1, 1, 2});
    const GemmKernelChoice choice = SelectGemmGenericKernel(gemm, GemmUse::MetaCommand).value();
    EXPECT_EQ(&choice.code, &kernel_text::orvexblas_gemm_buffer_NT());
    EXPECT_EQ(choice.groups, (ThreadGroups{2, 2}));
    ExpectRightProduct(gemm, choice.code, FormatGemmKernelOptions(choice.options), choice.constants,
                       choice.groups);
}

TEST_F(GemmKernelTest, MultipliesATransposedMatrixByAVector) {
    const GemmCreateDesc gemm = DescribeGemm({7, 1, 19, "TN", Float, true, 2, 3, 1});
    ExpectRightProduct(gemm, kernel_text::gemv_T_subgroup16x2_ff_SIMD16(),
                       BuildGemmEpilogueOptions(EpilogueOf(gemm)),
                       BuildGemvKernelConstants(gemm, {19, 1, 7, false}), {1, 4, 6});
}

// Each kernel is chosen for matrices of m x k and k x n elements, but runs with a k of only 2.
TEST_F(GemmKernelTest, ConvolutionsHaveKernelsOfTheirOwn) {
    const struct {
        u64 m, n, k;
        const KernelCode& code;
        ThreadGroups groups;
    } cases[] = {{70, 784, 72, kernel_text::gemm_NN_2x16x4_ff(), {49, 2}},
                 {19, 256, 20, kernel_text::gemm_NN_2x16_ff(), {16, 2}},
                 {67, 197, 49, kernel_text::gemm_NN_1x16_ffx(), {13, 5}}};
    for (const auto& each : cases) {
        const auto choice =
            SelectGemmGenericKernel(WithConstantA(each.m, each.n, each.k), GemmUse::Convolution).value();
        EXPECT_EQ(&choice.code, &each.code);
        EXPECT_EQ(choice.groups, each.groups);
        const GemmCreateDesc shallow = WithConstantA(each.m, each.n, 2);
        ExpectRightProduct(shallow, choice.code, FormatGemmKernelOptions(choice.options),
                           BuildGemmKernelConstants(shallow), choice.groups);
    }
    EXPECT_FALSE(SelectGemmGenericKernel(WithConstantA(8, 8, 8), GemmUse::Convolution));
    EXPECT_TRUE(SelectGemmGenericKernel(DescribeGemm({8, 8, 8}), GemmUse::Convolution));
}

TEST(GemmShapeRules, NameTheKernelsThatFit) {
    const struct {
        u64 m, n, k;
        std::string fitting;  // "4" for 2x16x4, "2" for 2x16, "1" for 1x16
    } cases[] = {
        {128, 784, 192, "4"},  {64, 784, 192, ""},   {63, 784, 192, "2"},   {1024, 256, 256, "4"},
        {1023, 256, 256, "2"}, {1024, 256, 128, ""}, {512, 512, 1028, "4"}, {512, 512, 1536, "42"},
        {384, 64, 1536, "2"},  {8, 256, 8, "2"},     {8, 240, 8, ""},       {8, 512, 8, "2"},
        {8, 512, 12, ""},      {64, 768, 64, "2"},   {720, 33, 256, "1"},   {719, 33, 256, ""},
        {64, 196, 48, "1"},    {64, 195, 48, ""},    {128, 289, 1024, "1"}, {512, 196, 512, "1"},
        {511, 196, 512, ""},   {64, 721, 64, "1"},   {64, 719, 64, ""},
    };
    for (const auto& [m, n, k, fitting] : cases) {
        const std::string found = std::string(FitsGemm2x16x4Shape(m, n, k) ? "4" : "") +
                                  (FitsGemm2x16Shape(m, n, k) ? "2" : "") +
                                  (FitsGemm1x16Shape(m, n, k) ? "1" : "");
        EXPECT_EQ(found, fitting) << m << " x " << n << " x " << k;
    }
}

}  // namespace
}  // namespace ml_test
