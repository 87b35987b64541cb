#include "ml/convolution/tuning_tables.h"
#include "ml/convolution/variants.h"
#include "tests/ml/convolution_reference.h"
#include "tests/ml/convolutions.h"
#include "tests/ml/kernel_test.h"
#include "tests/target_views.h"

namespace ml_test {
namespace {

using enum TensorFlags;

using ConvolutionTest = ConvolutionFixture;

constexpr GpuPlatform EarlyFamily{33, 12}, ModernFamily{33}, WithKz{1274};
constexpr auto Rectified = Activated(ActivationFunction::Relu);
constexpr const char* DirectText = "void convolution_gpu_bfyx_os_iyx_osv16";

Layer Pointwise(Layer layer) {
    layer.window = {1, 1};
    layer.start = layer.end = {};
    return layer;
}

Layer ForKz(Layer layer) {
    layer.type = Half;
    layer.layout = layer.outputLayout = Nhwc;
    if (layer.filter == None) layer.filter = Static;
    return layer;
}

struct ConvolutionRoute {
    const char* name;
    GpuPlatform platform;
    Layer layer;
    const char* kernel;
    const char* dispatches;  // of the initialization, the first execution and the second
    u64 persistentBytes;
    u64 temporaryBytes;

    friend void PrintTo(const ConvolutionRoute& route, std::ostream* out) { *out << route.name; }
};
// clang-format off
const ConvolutionRoute ConvolutionRoutes[] = {
    {"PaddedCopy", EarlyFamily, {.input = {1, 32, 28, 28}, .filters = 64, .filter = Static},
     DirectText, "; 4x32x9 1800 | 2x14x4; 1800 | 2x14x4", 73'728, 115'200},
    {"PaddedCopyAndChangingFilter", EarlyFamily,
     {.input = {2, 3, 32, 33}, .filters = 17, .type = Half, .bias = Managed},
     DirectText, "2; 2x3x9 447 | 3x16x4; 2x3x9 447 | 3x16x4", 64, 14'280 + 1'728},
    {"Mask", EarlyFamily, {.input = {1, 3, 64, 64}, .filters = 10, .filter = Managed, .bias = Managed},
     DirectText, "1 1x3x9 9; 5x32x1; 5x32x1", 576 + 64 + 1'728, 0},
    {"MaskUnevenAndDilated", EarlyFamily,
     {.input = {2, 2, 33, 35}, .window = {2, 3}, .start = {0, 3}, .end = {3, 1}, .dilation = {3, 2}, .type = Half,
      .bias = None, .gap = 1},
     DirectText, "5; 1x2x6 | 3x17x2; 1x2x6 | 3x17x2", 192, 384},
    {"NoPadding", EarlyFamily, {.input = {1, 2, 11, 13}, .start = {}, .stride = {2, 2}, .filter = Managed},
     DirectText, "1x2x9; 2x2x1; 2x2x1", 1'152, 0},
    {"ChannelsLast", ModernFamily,
     {.input = {2, 5, 9, 7}, .window = {5, 2}, .start = {2, 0}, .end = {0, 1}, .stride = {2, 1}, .layout = Nhwc},
     DirectText, "; 1x5x10 55 | 2x2x2; 1x5x10 55 | 2x2x2", 0, 3'520 + 3'200},

    {"Pointwise2x16x4", EarlyFamily,
     Pointwise({.input = {1, 64, 28, 28}, .filters = 64, .filter = Static, .bias = Managed}),
     "gemm_NN_2x16x4_ff", "4; 256 | 49; 49", 256 + 16'384, 0},
    {"Pointwise2x16", EarlyFamily,
     Pointwise({.input = {1, 8, 16, 16}, .filters = 7, .filter = Managed, .bias = Managed, .activation = Rectified}),
     "gemm_NN_2x16_ff", "1 4; 16; 16", 64 + 256, 0},
    {"Pointwise1x16", EarlyFamily, Pointwise({.input = {1, 48, 14, 14}, .filters = 64, .filter = Static}),
     "gemm_NN_1x16_ffx", "; 192 | 13x4x1; 13x4x1", 12'288, 0},
    {"PointwiseFromTheTable", EarlyFamily, Pointwise({.input = {1, 256, 27, 27}, .filters = 128, .bias = None}),
     "orvexblas_gemm_buffer_NN\n", "; 23x4x1; 23x4x1", 0, 0},
    {"Columns", {29}, {.input = {1, 512, 7, 7}, .filters = 512, .bias = Managed},
     "orvexblas_gemm_buffer_NN\n", "32; 1568 | 2x16x1; 1568 | 2x16x1", 2'048, 903'168},

    {"GemmLike", ModernFamily, Pointwise({.input = {1, 16, 56, 56}, .filters = 64, .bias = Managed}),
     "convolution_f32", "4; 8x16x1 | 2x196x1; 8x16x1 | 2x196x1", 256, 8'192},
    {"GemmLikeWithStride", ModernFamily,
     {.input = {1, 3, 227, 227}, .filters = 64, .start = {}, .stride = {2, 2}, .filter = Static, .bias = None},
     "convolution_f32", "; 8x3x9 | 2x799x1; 2x799x1", 9'216, 0},

    {"Winograd", ModernFamily,
     {.input = {2, 16, 17, 17}, .filters = 32, .layout = Nhwc, .filter = Static, .bias = Managed},
     "fused_winograd_conv_6x3", "2 1; 1x3x16 722 | 2x3x4; 722 | 2x3x4", 128 + 64 + 49'152, 46'208},
    {"WinogradToPlanesWithChangingFilter", ModernFamily,
     {.input = {1, 32, 14, 14}, .filters = 16, .start = {0, 2}, .end = {1, 1}, .layout = Nhwc,
      .outputLayout = Nchw, .filterLayout = Nhwc},
     "fused_winograd_conv_6x3", "1; 1x3x16 510 | 2x3x1; 1x3x16 510 | 2x3x1", 64, 32'640 + 49'152},

    {"Kz1x1", WithKz, ForKz(Pointwise({.input = {1, 48, 3, 100}, .filters = 64, .bias = Managed})),
     "convolution_fp16", "4; 1x1x2 | 4x3x1; 4x3x1", 128 + 6'144, 0},
    {"Kz1x1NarrowBatch", WithKz, ForKz(Pointwise({.input = {2, 16, 258, 7}, .filters = 16, .activation = Rectified})),
     "convolution_fp16", "; 1 | 1x129x2; 1x129x2", 512, 0},
    // The mask covers whole blocks of 16 columns: it has 194 columns, though the padded image has only 179.
    {"Kz3x3", WithKz, ForKz({.input = {1, 16, 3, 177}, .filters = 32, .filter = Managed, .bias = Managed}),
     "kz_convolution_3x3_wLeftOver", "2 1 13; 12x3x1; 12x3x1", 448 + 64 + 9'216, 0},
    {"Kz3x3Batch", WithKz,
     ForKz({.input = {2, 32, 2, 264}, .filters = 32, .filterLayout = Nhwc, .activation = Rectified}),
     "for a batch", "17; 1 | 33x1x2; 33x1x2", 576 + 18'432, 0},
    {"Kz3x3Of16WithoutPadding", WithKz, ForKz({.input = {1, 16, 6, 60}, .filters = 48, .start = {}, .bias = None}),
     "blocks of 16 output", "5; 1x1x3 | 4x2x1; 4x2x1", 192 + 13'824, 0},
};
// clang-format on

class ConvolutionRouteTest : public ConvolutionFixture,
                             public testing::WithParamInterface<ConvolutionRoute> {};

TEST_P(ConvolutionRouteTest, Convolves) {
    const ConvolutionRoute& route = GetParam();
    RestartOn(route.platform);
    const Outcome outcome = ExpectRightConvolution(DescribeLayer(route.layer));
    EXPECT_NE(outcome.texts.at(0).find(route.kernel), std::string::npos) << outcome.texts[0].substr(0, 200);
    EXPECT_EQ(outcome.initialization + "; " + outcome.firstExecution + "; " + outcome.secondExecution,
              route.dispatches);
    EXPECT_EQ(outcome.persistentBytes, route.persistentBytes);
    EXPECT_EQ(outcome.temporaryBytes, route.temporaryBytes);
}

INSTANTIATE_TEST_SUITE_P(, ConvolutionRouteTest, testing::ValuesIn(ConvolutionRoutes),
                         [](const auto& row) { return row.param.name; });

// Each case differs in one detail from what a fast kernel can compute.
TEST_F(ConvolutionTest, LeavesToTheDirectKernelWhatOthersCannotDo) {
    const Layer kz = ForKz({.input = {1, 16, 4, 161}, .filters = 16, .bias = None});
    const Layer product = Pointwise({.input = {1, 8, 16, 17}, .filter = Static});
    const Layer winograd{.input = {1, 16, 14, 14}, .filters = 16, .layout = Nhwc};
    const struct {
        const char* what;
        Layer layer;
        void (*change)(ConvolutionCreateDesc&);
    } cases[] = {
        {"uneven padding", kz,
         [](auto& d) { d.Attributes.StartPadding[0] = 2, d.Attributes.EndPadding[0] = 0; }},
        {"a cropped output", kz, [](auto& d) { d.OutputDesc = Packed({1, 16, 4, 150}, Half, Nhwc); }},
        {"gaps in the bias", kz, [](auto& d) { d.BiasDesc = Present(Packed({1, 16, 1, 1}, Half, Nchw, 1)); }},
        {"pixels that overlap", kz,
         [](auto& d) { d.InputDesc = Strided({1, 16, 4, 161}, {5152, 1, 1288, 8}, Half); }},
        {"channels for 65 threads",
         ForKz(Pointwise({.input = {1, 16, 1, 57}, .filters = 2080, .bias = None})), [](auto&) {}},
        {"a cropped product", product, [](auto& d) { d.OutputDesc = Packed({1, 4, 16, 16}); }},
        {"a product of pixels", product, [](auto& d) { d.InputDesc = Packed({1, 8, 16, 17}, Float, Nhwc); }},
        {"gaps in Winograd's output", winograd,
         [](auto& d) { d.OutputDesc = Packed({1, 16, 14, 14}, Float, Nhwc, 2); }},
    };
    RestartOn(WithKz);
    for (const auto& [what, layer, change] : cases) {
        SCOPED_TRACE(what);
        ConvolutionCreateDesc convolution = DescribeLayer(layer);
        change(convolution);
        EXPECT_NE(ExpectRightConvolution(convolution).texts.at(0).find(DirectText), std::string::npos);
    }
}

TEST_F(ConvolutionTest, TheEarlyFamilyHasNoGemmLikeKernel) {
    RestartOn(EarlyFamily);
    const Layer tuned = Pointwise({.input = {1, 16, 56, 56}, .filters = 64, .filter = Managed, .bias = None});
    Operation operation = Create(sim::guid::Convolution, DescribeLayer(tuned));
    EXPECT_EQ(Trace(operation, &Operation::Initialize), "4x16x1");
}

TEST_F(ConvolutionTest, TakesOddDescriptions) {
    const struct {
        const char* what;
        Layer layer;
        void (*change)(ConvolutionCreateDesc&);
    } cases[] = {
        {"windows that reach into the gaps",
         {.start = {}, .gap = 9},
         [](auto& d) { d.OutputDesc = Packed({1, 4, 7, 8}); }},
        {"a stride that skips the only pixel",
         {.input = {1, 2, 1, 1}, .window = {1, 1}, .stride = {3, 3}, .bias = None},
         [](auto&) {}},
        {"output padding",
         {.bias = None},
         [](auto& d) { d.OutputDesc = Packed({1, 4, 9, 10}), d.Attributes.OutputPadding = {0, 0, 1, 2}; }},
        {"a bias spread over the output",
         {.input = {2, 3, 8, 8}},
         [](auto& d) { d.BiasDesc = Present(WithFlags(Strided({2, 4, 8, 8}, {0, 3, 0, 0}), Managed)); }},
        {"one filter for all", {.filter = Managed}, [](auto& d) { d.FilterDesc.Stride[0] = 0; }},
    };
    for (const auto& [what, layer, change] : cases) {
        SCOPED_TRACE(what);
        ConvolutionCreateDesc convolution = DescribeLayer(layer);
        change(convolution);
        ExpectRightConvolution(convolution);
    }
}

TEST_F(ConvolutionTest, RefusesSizesThatDisagreeOrOverflow) {
    const struct {
        const char* what;
        HRESULT result;
        void (*change)(ConvolutionCreateDesc&);
    } cases[] = {
        {"another batch", E_INVALIDARG, [](auto& d) { d.OutputDesc.Size[0] = 2; }},
        {"fewer filters", E_INVALIDARG, [](auto& d) { d.FilterDesc.Size[0] = 3; }},
        {"deeper filters", E_INVALIDARG, [](auto& d) { d.FilterDesc = Packed({4, 4, 3, 3}); }},
        {"a short bias", E_INVALIDARG, [](auto& d) { d.BiasDesc.Size[1] = 3; }},
        {"no stride", E_INVALIDARG, [](auto& d) { d.Attributes.Stride[1] = 0; }},
        {"no dilation", E_INVALIDARG, [](auto& d) { d.Attributes.Dilation[0] = 0; }},
        {"a bias for each pixel", DXGI_ERROR_UNSUPPORTED,
         [](auto& d) { d.BiasDesc = Present(d.OutputDesc); }},
        {"three dimensions", DXGI_ERROR_UNSUPPORTED, [](auto& d) { d.Attributes.DimensionCount = 3; }},
        {"a stride of 33 bits", DXGI_ERROR_UNSUPPORTED,
         [](auto& d) { d.Attributes.Stride[0] = 0x100000001; }},
        {"a padded copy whose size wraps", DXGI_ERROR_UNSUPPORTED,
         [](auto& d) {
             constexpr u64 Max = 0x7FFFFFFF;  // makes padded sides of 2 to the 32nd
             d.Attributes.StartPadding = {Max, Max}, d.Attributes.EndPadding = {Max - 6, Max - 6};
         }},
    };
    for (const auto& [what, result, change] : cases) {
        ConvolutionCreateDesc convolution = DescribeConvolution();
        change(convolution);
        EXPECT_EQ(Create(sim::guid::Convolution, convolution).Result(), result) << what;
        EXPECT_FALSE(IsOffered(sim::guid::Convolution, convolution)) << what;
    }
    // The query does not know how much memory a kernel needs in addition to the tensors.
    ConvolutionCreateDesc copiedToFiveGigabytes = DescribeConvolution();
    copiedToFiveGigabytes.Attributes.EndPadding = {20'000, 20'000};
    EXPECT_EQ(Create(sim::guid::Convolution, copiedToFiveGigabytes).Result(), DXGI_ERROR_UNSUPPORTED);
}

// Winograd's kernel selects the function at run time, so all activations share one compiled kernel.
TEST_F(ConvolutionTest, WinogradAppliesEachActivationThatItHas) {
    using enum ActivationFunction;
    RestartOn(ModernFamily);
    for (const MetaCommandOptionalActivation& activation : AllActivations()) {
        if (MapActivationToKernelCode(activation.Code()) == 0 && activation.Code() != Tanh) continue;
        SCOPED_TRACE(ActivationFunctionName(activation.Code()));
        const Outcome outcome = ExpectRightConvolution(DescribeLayer(
            {.input = {1, 16, 14, 14}, .filters = 16, .layout = Nhwc, .activation = activation}));
        EXPECT_EQ(outcome.initialization, activation.Code() != Tanh ? "1" : "");
    }
}

TEST_F(ConvolutionTest, WinogradIsAsExactForWeightsOfAnySize) {
    RestartOn(ModernFamily);
    for (const double largest : {1e-30, 1e-7, 1e-4, 1e5, 1e30}) {
        SCOPED_TRACE(largest);
        weights = {-largest, largest};
        const Outcome outcome =
            ExpectRightConvolution(DescribeLayer({.input = {1, 16, 14, 14}, .filters = 16, .layout = Nhwc}));
        EXPECT_NE(outcome.texts.at(0).find("fused_winograd_conv_6x3"), std::string::npos);
    }
}

TEST_F(ConvolutionTest, TheFirstGuidPreparesAManagedFilterWhenItIsFirstExecuted) {
    const Outcome outcome = ExpectRightConvolution(
        DescribeLayer({.input = {1, 3, 64, 64}, .filters = 10, .filter = Managed, .bias = Managed}), true);
    EXPECT_EQ(outcome.initialization, "9");
    EXPECT_EQ(outcome.firstExecution, "1x3x9 | 5x32x1");
    EXPECT_EQ(outcome.secondExecution, "5x32x1");
}

TEST_F(ConvolutionTest, AStaticFilterIsPreparedAnewAfterEachInitialization) {
    Operation operation = Create(sim::guid::Convolution, DescribeLayer({.filter = Static}));
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(InitializeAndExecute(operation).size(), 3u);
        EXPECT_EQ(Execute(operation).size(), 2u);
    }
}

TEST_F(ConvolutionTest, EveryListPreparesAStaticFilterUntilOneThatDoesIsSubmitted) {
    const ConvolutionCreateDesc convolution = DescribeLayer({.filter = Static});
    Operation operation = Create(sim::guid::Convolution, convolution);
    const TensorData input = operation.Input("Input", convolution.InputDesc),
                     filter = operation.Input("Filter", convolution.FilterDesc),
                     bias = operation.Input("Bias", convolution.BiasDesc),
                     output = operation.Output("Output", convolution.OutputDesc);
    const auto record = [&](const sim::CommandList& list) {
        views->BindTo(list);
        operation.Execute(list);
        sim::AwaitUnorderedAccess(list);
        operation.Execute(list);
    };
    Initialize(operation);
    const sim::CommandList dropped = NewList(), list = NewList();
    record(dropped);
    record(list);
    EXPECT_EQ(Run(list).dispatches.size(), 5u);
    ExpectElements(output, ConvolutionReference(convolution, input, filter, bias));
    EXPECT_EQ(Execute(operation).size(), 2u);

    Initialize(operation);
    app->Execute({&list});  // prepares the filter, but only for the earlier initialization
    EXPECT_EQ(Execute(operation).size(), 3u);
}

TEST_F(ConvolutionTest, AnAbandonedListHasPreparedNoFilter) {
    Operation operation = Create(sim::guid::Convolution, DescribeLayer({.filter = Static}));
    std::optional<sim::CommandAllocator> allocator(app->device);
    const sim::CommandPool pool(app->device, *allocator);
    const sim::CommandList abandoned(app->device, pool), list = NewList();
    operation.Execute(abandoned);
    allocator.reset();
    Operation other = Create(sim::guid::Convolution, DescribeLayer({}));
    views->BindTo(list);
    other.Execute(list);
    list.Close();
    app->Execute({&abandoned, &list});
    EXPECT_EQ(Execute(operation).size(), 3u);
}

TEST_F(ConvolutionTest, AnExecutionMayBeRecordedBeforeTheInitializationThatItFollows) {
    for (const TensorFlags flags : {None, Static, Managed}) {
        SCOPED_TRACE(static_cast<u64>(flags));
        const ConvolutionCreateDesc convolution = DescribeLayer({.filter = flags});
        Operation operation = Create(sim::guid::Convolution, convolution);
        const TensorData input = operation.Input("Input", convolution.InputDesc),
                         filter = operation.Input("Filter", convolution.FilterDesc),
                         output = operation.Output("Output", convolution.OutputDesc);
        const sim::CommandList execution = NewList(), initialization = NewList();
        for (const sim::CommandList* list : {&execution, &initialization}) views->BindTo(*list);
        operation.Execute(execution);
        operation.Initialize(initialization);
        Run(initialization);
        Run(execution);
        ExpectElements(output, ConvolutionReference(convolution, input, filter, filter));
    }
}

TEST_F(ConvolutionTest, AManagedFilterThatWasNeverInitializedIsPreparedWhereItIsRead) {
    ConvolutionCreateDesc convolution = DescribeLayer({.filter = Managed});
    Operation operation = Create(sim::guid::Convolution, convolution);
    const TensorData input = operation.Input("Input", convolution.InputDesc);
    const TensorData filter = operation.Input("Filter", WithFlags(convolution.FilterDesc, None));
    Execute(operation);
    ExpectElements(operation.Output("Output", convolution.OutputDesc),
                   ConvolutionReference(convolution, input, filter, filter));
}

TEST_F(ConvolutionTest, GivesItsKernelsTheirOptions) {
    const Outcome direct = ExpectRightConvolution(
        DescribeLayer({.input = {1, 2, 5, 20}, .filters = 40, .bias = None, .activation = Rectified}));
    EXPECT_EQ(
        direct.options.at(0),
        " -DOUTPUT_BLOCK_WIDTH=14 -DOUTPUT_BLOCK_HEIGHT=2 -DIN_BLOCK_WIDTH=16 -DPREFETCH=4"
        " -DIN_BLOCK_ARRAY_SIZE=4 -DSUB_GROUP_SIZE=16 -DBIAS_TERM=1 -DMASK_TERM=0 -DLEFTOVERS=8"
        " -DUNIT_TYPE=float -DMASK_TYPE=uint -DACTIVATION_FUNCTION_RELU -DNL_M=0 -DNL_N=0"
        " -DINPUT0_X_PITCH=1 -DINPUT0_Y_PITCH=22 -DINPUT0_FEATURE_PITCH=154 -DINPUT0_BATCH_PITCH=308"
        " -DINPUT_ORIG_X_PITCH=1 -DINPUT_ORIG_Y_PITCH=20 -DINPUT_ORIG_FEATURE_PITCH=100"
        " -DINPUT_ORIG_BATCH_PITCH=200 -DINPUT_PADDED_WIDTH=22 -DINPUT_PADDED_HEIGHT=7"
        " -DDILATION_SIZE_X=1 -DDILATION_SIZE_Y=1 -DFILTER_IFM_NUM=2 -DFILTER_OFM_NUM=40"
        " -DFILTER_OFFSET=308 -DBIAS_OFFSET=0 -DBIAS_FEATURE_PITCH=1 -DSTRIDE_SIZE_X=1 -DSTRIDE_SIZE_Y=1"
        " -DFILTER_SIZE_X=3 -DFILTER_SIZE_Y=3 -DPADDING_SIZE_X=1 -DPADDING_SIZE_Y=1 -DOUTPUT_SIZE_X=20"
        " -DOUTPUT_SIZE_Y=5 -DOUTPUT_OFFSET=0 -DOUTPUT_X_PITCH=1 -DOUTPUT_Y_PITCH=20"
        " -DOUTPUT_FEATURE_PITCH=100 -DOUTPUT_BATCH_PITCH=4000 -DOUTPUT_FEATURE_NUM=40"
        " -DINPUT0_OFFSET_WITH_PADDING=0 -DOUTPUT_PADDING_X=0 -DOUTPUT_PADDING_Y=0 -DUNIT_TYPE=float");

    RestartOn(WithKz);
    const Outcome kz = ExpectRightConvolution(
        DescribeLayer(ForKz({.input = {1, 16, 6, 60}, .filters = 48, .start = {}, .bias = Managed})));
    EXPECT_THAT(
        kz.options.at(0),
        testing::StartsWith(
            "-Qxkz_steppingB -Qxkz_doubleGRF -Qxkz_jit_option=-noLocalSplit "
            "-Qxkz_jit_option=-globalTokenAllocation"
            " -Qxkz_jit_option=-enableBCR -Qxkz_jit_option=-SWSBDepReduction  -mKZ_no_debug "
            "-Qunused-arguments"
            " -DWEI_OFFSET=160 -DBIAS_OFFSET=192 -DDPAS_DEPTH=8 -DBLOCK_W_CHUNK=8 -DMAX_DPAS_REPEAT=8 "
            "-DDPAS_REPEAT=8"
            " -DINP_WIDTH=60 -DINP_HEIGHT=6 -DOUT_WIDTH=58 -DOUT_HEIGHT=4 -DINP_PAD=0 -DOUT_PAD=0 "
            "-DINP_PAD_WIDTH=60"
            " -DINP_PAD_HEIGHT=6 -DOUT_PAD_WIDTH=58 -DOUT_PAD_HEIGHT=4 -DIC=16 -DOC=48 -DIC_BLOCK=16 "
            "-DOC_BLOCK=16"
            " -DWEIGHT_IC_BLOCK=16 -DOC_TILES=6 -DINT_BLOCK=2 -DK_SIZE=3 -DIC_CHUNKS=1 -DOC_CHUNKS=3 "
            "-DBLOCK_W=15"
            " -DBLOCK_H=2 -DHAS_BLOCK_W_LEFTOVER=1 -DHAS_BLOCK_H_LEFTOVER=0 -DBLOCK_W_LEFTOVER=13"
            " -DBLOCK_H_LEFTOVER=0 -DGWS_SIZE_X=4 -DGWS_SIZE_Y=2 -DGWS_SIZE_Z=3 -DLWS_SIZE_X=1 -DLWS_SIZE_Y=1"
            " -DLWS_SIZE_Z=3 -DUSE_RELU=0 -DUSE_BIAS=1 -DUSE_MASK=1 -DDEST_TYPE=half -DINPUT_TYPE=half"
            " -DWEIGHTS_TYPE=half -DACCUMULATOR_TYPE=float -DACTIVATION_TYPE=half -DPACKED_TYPE=int "
            "-DMASK_TYPE=short"
            " -DMASK_VECTOR_SIZE=70 -DMASK_BUFFER_SIZE=192 -DMASK_Y_BASE=62 -DDEVICE_SUPPORTS_LSC=1"
            " -DIN_L1=CacheHint::Cached -DIN_L3=CacheHint::Cached -DWEI_L1=CacheHint::Cached"
            " -DWEI_L3=CacheHint::Cached -DOUT_L1=CacheHint::WriteBack -DOUT_L3=CacheHint::WriteBack"
            " -DOUT_DT_IS_FP16=1 -DDEBUG_OUTPUT=0 -DINPUT_TYPE=half -DOUTPUT_TYPE=half "
            "-DINPUT0_FEATURE_NUM=16"
            "  -I \" \""));
}

TEST_F(ConvolutionTest, CompilesNothingTwice) {
    RestartOn(WithKz);
    sim::ProvideShaderCache(app->device);
    for (const Layer& layer : {Layer{.bias = Managed}, ForKz({.input = {1, 16, 3, 177}, .filters = 32})}) {
        EXPECT_EQ(ExpectRightConvolution(DescribeLayer(layer)).texts.size(), layer.bias ? 4u : 3u);
        EXPECT_EQ(ExpectRightConvolution(DescribeLayer(layer)).texts.size(), 0u);
    }
}

TEST_F(ConvolutionTest, FailuresLeaveNothing) {
    ExpectFailuresLeaveNothing(sim::guid::Convolution, BytesOf(DescribeLayer({.bias = Managed})));
}

TEST(ConvolutionTuning, KnowsTheMeasuredLayersByTheirHashes) {
    const auto shape = [](const Layer& layer) { return PrepareConvolutionDesc(DescribeLayer(layer)).shape; };
    const Layer stem{.input = {1, 3, 227, 227}, .filters = 64, .start = {}, .stride = {2, 2}};
    const std::tuple<Layer, u64, bool> gemmLike[] = {
        {stem, 0xAC78E79495D3F220, true},
        {Pointwise({{1, 16, 56, 56}, 64}), 0x4EA518DC85434AF6, true},
        {Pointwise({{1, 64, 56, 56}, 16}), 0x462BFD8C4A8E58ED, false},
    };
    for (const auto& [layer, hash, isFaster] : gemmLike) {
        EXPECT_EQ(GemmLikeTuningKey(shape(layer), true), hash);
        EXPECT_EQ(IsTunedForGemmLike(hash), isFaster);
    }
    const std::tuple<Layer, TunedPlatform, u64> gemmBased[] = {
        {Pointwise({{1, 64, 56, 56}, 128}), {33, 12, 0}, 0x8B46570C2E31D4C7},
        {Pointwise({{1, 256, 27, 27}, 128}), {1210, 15, 2}, 0x21216026804DDE0D},
        {{{1, 512, 7, 7}, 512}, {29, 0, 2}, 0x9D4B9F9276DDCE70},
    };
    for (const auto& [layer, platform, hash] : gemmBased) {
        EXPECT_EQ(GemmBasedTuningKey(shape(layer), platform), hash);
        EXPECT_TRUE(IsTunedForGemmBased(hash));
        EXPECT_FALSE(IsTunedForGemmBased(GemmBasedTuningKey(shape(layer), {platform.platformCode, 12, 2})));
    }
}

// The tuning table has only large layers, and none in half precision, so this test records the kernels
// itself.
TEST_F(ConvolutionTest, TheGemmLikeKernelsTakeAnyShape) {
    for (const TensorDataType type : {Float, Half}) {
        const ConvolutionCreateDesc convolution = DescribeLayer({.input = {2, 3, 9, 13},
                                                                 .filters = 41,
                                                                 .start = {1, 0},
                                                                 .end = {1, 2},
                                                                 .stride = {2, 2},
                                                                 .type = type,
                                                                 .bias = None,
                                                                 .activation = Rectified,
                                                                 .gap = 1});
        const ConvolutionKernels kernels = BuildGemmLikeConvVariant(
            ObjectFromHandle<Device>(app->device.Handle()), PrepareConvolutionDesc(convolution));
        std::vector<TensorData> data;
        std::vector<u32> handles;
        for (const Tensor* tensor : convolution.Tensors()) {
            const auto [buffer, handle] = views->NewBuffer(base::AlignUp(TensorSpanBytes(*tensor), 4));
            data.emplace_back(*tensor, buffer->Bytes()).FillRandomly(static_cast<u32>(handle));
            handles.push_back(static_cast<u32>(handle));
        }
        const auto temporary = static_cast<u32>(views->NewBuffer(kernels.memory.temporaryBytes).handle);

        const sim::CommandList list = NewList();
        views->BindTo(list);
        const auto record = [&](const ConvolutionPass& pass, const std::vector<u32>& surfaces) {
            BeginMetaCommandRecording(ListFromHandle(list.Handle()));
            RecordMlKernelDispatch(ListFromHandle(list.Handle()), pass.kernel,
                                   {surfaces, pass.constants, pass.groups, true});
        };
        record(kernels.inputTransform, {handles[0], temporary});
        record(kernels.weightReorder, {handles[1], temporary});
        record(kernels.main, {temporary, handles[3], temporary, handles[2]});
        Run(list);
        ExpectElements(data[3], ConvolutionReference(convolution, data[0], data[1], data[2]));
    }
}

}  // namespace
}  // namespace ml_test
