#include <gmock/gmock.h>

#include "ml/mlss/buffer_plan.h"
#include "ml/mlss/helper_shaders.h"
#include "tests/ml/mlss/selecting.h"

// Checks what the results of kernels do not show: options that they do not read, work sizes, and the layout
// of the buffers.

namespace ml_test {
namespace {

using testing::EndsWith;

// " -DA=1 -DB" for "A=1 B".
std::string AsOptions(std::string_view definitions) {
    std::string text = " -D";
    for (const char each : definitions) text += each == ' ' ? std::string(" -D") : std::string(1, each);
    return text;
}

TEST(MlssShaders, OfADirectConvolution) {
    const MlssShaderHandle shader =
        Selecting().Select(Layer{.input = {2, 3, 4, 5},
                                 .filters = 24,
                                 .bias = Changing,
                                 .activation = Activated(ActivationFunction::LeakyRelu, 0.01f, 7)});
    EXPECT_EQ(
        shader->GetBuildOptions(),
        AsOptions(
            "OUTPUT_BLOCK_WIDTH=5 OUTPUT_BLOCK_HEIGHT=1 IN_BLOCK_WIDTH=16 PREFETCH=4 IN_BLOCK_ARRAY_SIZE=3 "
            "SUB_GROUP_SIZE=16 BIAS_TERM=1 MASK_TERM=0 LEFTOVERS=8 UNIT_TYPE=float MASK_TYPE=uint "
            "ACTIVATION_FUNCTION_LEAKY_RELU NL_M=0.01 NL_N=0 INPUT0_SIZE_X=5 INPUT0_SIZE_Y=4 INPUT0_OFFSET=0 "
            "INPUT0_X_PITCH=1 INPUT0_Y_PITCH=7 INPUT0_FEATURE_PITCH=42 INPUT0_BATCH_PITCH=126 "
            "INPUT0_FEATURE_NUM=3 INPUT_ORIG_X_PITCH=1 INPUT_ORIG_Y_PITCH=5 INPUT_ORIG_FEATURE_PITCH=20 "
            "INPUT_ORIG_BATCH_PITCH=60 INPUT_PADDED_WIDTH=7 INPUT_PADDED_HEIGHT=6 DILATION_SIZE_X=1 "
            "DILATION_SIZE_Y=1 FILTER_IFM_NUM=3 FILTER_OFM_NUM=24 FILTER_OFFSET=0 FILTER_X_PITCH=1 "
            "FILTER_Y_PITCH=3 FILTER_OFM_PITCH=27 FILTER_IFM_PITCH=9 BIAS_OFFSET=0 BIAS_X_PITCH=0 "
            "BIAS_Y_PITCH=0 BIAS_FEATURE_PITCH=1 BIAS_BATCH_PITCH=0 BIAS_PER_OFM=1 STRIDE_SIZE_X=1 "
            "STRIDE_SIZE_Y=1 FILTER_SIZE_X=3 FILTER_SIZE_Y=3 PADDING_SIZE_X=1 PADDING_SIZE_Y=1 "
            "OUTPUT_SIZE_X=5 OUTPUT_SIZE_Y=4 OUTPUT_OFFSET=0 OUTPUT_X_PITCH=1 OUTPUT_Y_PITCH=5 "
            "OUTPUT_FEATURE_PITCH=20 OUTPUT_BATCH_PITCH=480 OUTPUT_FEATURE_NUM=24 OUTPUT_BATCH_NUM=2 "
            "INPUT0_OFFSET_WITH_PADDING=0 OUTPUT_PADDING_X=0 OUTPUT_PADDING_Y=0 OUTPUT_PADDING_FEATURE=0 "
            "OUTPUT_PADDING_BATCH=0 UNIT_TYPE=float INPUT0_TYPE=float OUTPUT_TYPE=float FILTER_TYPE=float "
            "BIAS_TYPE=float"));
    EXPECT_EQ(shader->GlobalSizes(), (ThreadGroups{1, 4, 64}));
    EXPECT_EQ(
        shader->GetHelperShader(Operand::Input)->GetBuildOptions(),
        AsOptions("INPUT0_WIDTH=5 INPUT0_HEIGHT=4 INPUT0_FEATURE=3 INPUT0_PITCH_X=1 INPUT0_PITCH_Y=5 "
                  "INPUT0_FEATURE_PITCH=20 INPUT0_BATCH_PITCH=60 OUTPUT_BATCH=2 OUTPUT_FEATURE_PITCH=42 "
                  "OUTPUT_OFFSET_Y=1 OUTPUT_PITCH_X=1 OUTPUT_PITCH_Y=7 OUTPUT_OFFSET_X=1 OUTPUT_WIDTH=7 "
                  "OUTPUT_HEIGHT=6 OUTPUT_FEATURE=3 OUTPUT_BATCH_PITCH=126 SUB_GROUP_SIZE=16 LAYOUT_BYXF=0 "
                  "INPUT0_TYPE=float OUTPUT_TYPE=float"));

    // The parameter block can be the key of a cache for compiled kernels, so it must contain the offsets.
    const std::vector<u8> before(shader->GetParameterBlock().begin(), shader->GetParameterBlock().end());
    shader->SetInputOffset(Operand::Bias, 7);
    EXPECT_FALSE(std::ranges::equal(before, shader->GetParameterBlock()));
}

TEST(MlssShaders, OfAGemmLikeConvolution) {
    const MlssShaderHandle shader = Selecting().Select(
        Layer{.input = {1, 16, 56, 56}, .filters = 64, .window = {1, 1}, .start = {0, 0}, .bias = Changing});
    EXPECT_EQ(
        shader->GetBuildOptions(),
        AsOptions(
            "FILTER_SIZE_X_DIV2=0 ALIGNED_OFM=64 SUB_GROUP_SIZE=8 BIAS_TERM=1 UNIT_TYPE=float "
            "INPUT0_SIZE_X=56 INPUT0_SIZE_Y=56 INPUT0_OFFSET=0 INPUT0_X_PITCH=1 INPUT0_Y_PITCH=56 "
            "INPUT0_FEATURE_PITCH=3136 INPUT0_BATCH_PITCH=50176 INPUT0_FEATURE_NUM=16 INPUT0_BATCH_NUM=1 "
            "DILATION_SIZE_X=1 DILATION_SIZE_Y=1 FILTER_OFFSET=0 BIAS_OFFSET=0 BIAS_FEATURE_PITCH=1 "
            "BIAS_BATCH_PITCH=1 BIAS_PER_OFM=1 STRIDE_SIZE_X=1 STRIDE_SIZE_Y=1 FILTER_SIZE_X=1 "
            "FILTER_SIZE_Y=1 PADDING_SIZE_X=0 PADDING_SIZE_Y=0 OUTPUT_SIZE_X=56 OUTPUT_SIZE_Y=56 "
            "OUTPUT_OFFSET=0 OUTPUT_X_PITCH=1 OUTPUT_Y_PITCH=56 OUTPUT_FEATURE_PITCH=3136 "
            "OUTPUT_BATCH_PITCH=200704 OUTPUT_FEATURE_NUM=64 OUTPUT_BATCH_NUM=1 INPUT0_OFFSET_WITH_PADDING=0 "
            "OUTPUT_PADDING_X=0 OUTPUT_PADDING_Y=0 OUTPUT_PADDING_FEATURE=0 OUTPUT_PADDING_BATCH=0 "
            "OUTPUT_PADDING=0 GLOBAL_SIZE_X=2 INPUT_BUFFER_WIDTH_PADDED INPUT_BUFFER_HEIGHT_PADDED"));
    EXPECT_EQ(shader->GlobalSizes(), (ThreadGroups{2, 1568, 1}));
}

TEST(MlssShaders, OfAWinogradConvolutionAndItsPlan) {
    const ConvolutionCreateDesc convolution = DescribeLayer({.input = LargeImage,
                                                             .filters = 64,
                                                             .layout = Nhwc,
                                                             .outputLayout = Nchw,
                                                             .filter = StaticData,
                                                             .bias = ManagedData});
    const MlssShaderHandle shader = Selecting().Select(convolution);
    const PlannedBytes bytes = PlanMlssShaderResources(*shader, convolution.Tensors());
    EXPECT_EQ(bytes.persistent, 64u + 196608 + 256);  // parameters, weights, bias
    EXPECT_EQ(bytes.temporary, 58u * 58 * 64 * sizeof(f32));
    EXPECT_EQ(
        shader->GetBuildOptions(),
        AsOptions(
            "BIAS_TERM=1 INPUT0_FEATURE_NUM=64 INPUT_PADDED_WIDTH=58 INPUT_PADDED_HEIGHT=58 "
            "FILTER_OFM_NUM=64 FILTER_OFFSET=16 BIAS_OFFSET=49168 BIAS_FEATURE_PITCH=1 KROWSW=3 KCOLSW=8 "
            "INOUT_WIDTH=56 INOUT_HEIGHT=56 INPUT0_LAYOUT_BYXF=1 OUTPUT_LAYOUT_BYXF=0 OUTPUT_OFFSET=0 "
            "OUTPUT_PADDING_X=0 OUTPUT_PADDING_Y=0 OUTPUT_PADDING=0 WINO_PARAMS_OFFSET=0 UNIT_TYPE=float "
            "INPUT0_TYPE=float OUTPUT_TYPE=float FILTER_TYPE=half BIAS_TYPE=float FP32_WEIGHTS=0"));
    EXPECT_EQ(shader->GlobalSizes(), (ThreadGroups{32, 10, 32}));
    EXPECT_EQ(shader->GetMaskShader()->GetBuildOptions(),
              AsOptions("OUTPUT_TYPE=float OUTPUT_OFFSET=0 ACTIVATION_FUNCTION=0 ACTIVATION_PARAM_A=0 "
                        "ACTIVATION_PARAM_B=0"));
}

TEST(MlssShaders, ReorderWeightsIntoEachLayout) {
    const struct {
        OperandLayout layout;
        u64 bytes;
        ThreadGroups global;
        const char* lastOptions;
    } cases[] = {
        {OperandLayout::AsDescribed,
         0,
         {20, 5, 9},
         "FP16_UNIT_USED=0 OUTPUT_SIMPLE=1 INPUT0_TYPE=float OUTPUT_TYPE=float"},
        {OperandLayout::OsIyxOsv16,
         5760,
         {32, 5, 9},
         "OUTPUT_LAYOUT_OS_IYX_OSV16 INPUT0_TYPE=float OUTPUT_TYPE=float"},
        {OperandLayout::OsIOsv8Ai8,
         0,
         {24, 5, 9},
         "OUTPUT_LAYOUT_OS_I_OSV8__AI8 INPUT0_TYPE=float OUTPUT_TYPE=float"},
        {OperandLayout::IyXsOsXsv2Osv8Ao32,
         7680,
         {24, 5, 9},
         "OUTPUT_LAYOUT_IY_XS_OS_XSV2_OSV8__AO32 INPUT0_TYPE=float OUTPUT_TYPE=float"},
        {OperandLayout::Image2D,
         0,
         {20, 5, 9},
         "FP16_UNIT_USED=0 OUTPUT_LAYOUT_IMAGE_2D_WEIGHTS_C1_B_FYX=1 INPUT0_TYPE=float OUTPUT_TYPE=float"},
        {OperandLayout::Winograd2x3,
         3840,
         {32, 3, 4},
         "OUTPUT_SIMPLE=0 OUTPUT_LAYOUT_IMAGE_2D_WEIGHTS_C1_B_FYX=0 SEP_TYPE=4 INPUT0_TYPE=float "
         "OUTPUT_TYPE=half"},
    };
    for (const auto& each : cases) {
        const MlssShaderHandle shader = CreateWeightReorderShader(Packed({20, 5, 3, 3}), each.layout, {});
        EXPECT_THAT(shader->GetBuildOptions(), EndsWith(AsOptions(each.lastOptions)));
        EXPECT_EQ(shader->GetOutputSizeInBytes(), each.bytes) << each.lastOptions;
        EXPECT_EQ(shader->GlobalSizes(), each.global) << each.lastOptions;
    }
}

TEST(MlssShaders, ReorderOnlyFloatWeightsIntoHalves) {
    const std::pair<TensorDataType, const char*> cases[] = {
        {Half, " -DINPUT0_TYPE=half -DOUTPUT_TYPE=half"},
        {TensorDataType::Uint8, " -DOUTPUT_TYPE=unsigned char"},
        {TensorDataType::Int16, " -DOUTPUT_TYPE=unknown"}};
    for (const auto& [type, lastOptions] : cases) {
        for (const OperandLayout layout : {OperandLayout::OsIyxOsv16, OperandLayout::Winograd6x3})
            EXPECT_THAT(CreateWeightReorderShader(Packed({20, 5, 3, 3}, type), layout, {})->GetBuildOptions(),
                        EndsWith(lastOptions));
    }
}

TEST(MlssShaders, ReportTheirBuffersAndWorkGroups) {
    const Layer planes{.input = {1, 3, 5, 5}, .filters = 8};
    const MlssShaderHandle direct =
        Selecting().Select(Layer{.input = {1, 2, 33, 33}, .type = Half, .bias = Changing});
    const MlssShaderHandle winograd =
        Selecting().Select(Layer{.input = {1, 16, 14, 14}, .filters = 16, .layout = Nhwc});
    const MlssShaderHandle columns = Selecting(&ModernGpu, {AnyShapeAsProduct}).Select(planes);
    const MlssShaderHandle vector = Selecting().Select(DescribeGemm({9, 1, 21, "NN", Float, true}));
    const MlssShaderHandle copy = CreateCopyShader(Packed({1, 1, 2, 3}));
    const struct {
        const char* what;
        const ShaderImpl* shader;
        std::array<u64, 3> inputBytes;
        u64 outputBytes;
        ThreadGroups local;
        bool reads = true;
    } cases[] = {
        {"direct", direct.get(), {4356, 144, 8}, 8712, {1, 1, 16}},
        {"mask", direct->GetMaskShader(), {}, 140, {16}, false},
        {"reorder", direct->GetHelperShader(Operand::Filter), {144}, 576, {16}},
        {"Winograd", winograd.get(), {12544, 9216}, 12544, {8, 1, 8}},
        {"parameters", winograd->GetMaskShader(), {}, 52, {16}, false},
        {"padding", winograd->GetHelperShader(Operand::Input), {12544}, 16384, {16}},
        {"product of columns", columns.get(), {864, 2700}, 800, {8, 4}},
        {"columns", columns->GetHelperShader(Operand::B), {300}, 2700, {16}},
        {"vector", vector.get(), {756, 84, 36}, 36, {16}},
        {"copy", copy.get(), {}, 0, {16}},
    };
    for (const auto& [what, shader, inputBytes, outputBytes, local, reads] : cases) {
        SCOPED_TRACE(what);
        for (u32 i = 0; i < inputBytes.size(); ++i)
            EXPECT_EQ(shader->GetInputSizeInBytes(i), inputBytes[i]) << i;
        EXPECT_EQ(shader->GetInputSizeInBytes(Operand::Output), 0u);
        EXPECT_EQ(shader->GetOutputSizeInBytes(), outputBytes);
        EXPECT_EQ(shader->LocalSizes(), local);
        EXPECT_EQ(shader->HasInputBuffer(), reads);
        EXPECT_TRUE(shader->HasOutputBuffer());
    }
}

TEST(MlssShaders, WriteNoArgumentsForADispatchThatTheyDoNotHave) {
    const Selecting selecting(&ModernGpu, {ManyDispatches});
    for (const Operator& description :
         {Operator(Layer{}), Operator(DescribeGemm({.batch = 2, .channels = 3}))}) {
        const MlssShaderHandle shader = selecting.Select(description);
        std::vector<u32> constants(ShaderImpl::MaxRootConstants, 7);
        ThreadGroups groups{7, 7, 7};
        shader->GetDispatchArguments(shader->DispatchCount(), constants, groups);
        EXPECT_THAT(constants, testing::Each(7u));
        EXPECT_EQ(groups, (ThreadGroups{7, 7, 7}));
    }
}

TEST(MlssShaders, CannotBePlannedBeyondTheReachOfTheirOffsets) {
    GemmCreateDesc gemm = DescribeGemm({1 << 15, 32, 1 << 15});
    gemm.ADesc.Flags = gemm.BDesc.Flags = TensorFlags::Static;
    const MlssShaderHandle shader = Selecting().Select(gemm);
    ASSERT_NE(shader, nullptr);
    EXPECT_EQ(Guard([&] { PlanMlssShaderResources(*shader, gemm.Tensors()); }), DXGI_ERROR_UNSUPPORTED);
}

}  // namespace
}  // namespace ml_test
