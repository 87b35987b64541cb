#include "tests/ml/pooling.h"

#include "cmdlist/entry.h"
#include "ml/kernels/kernel_texts.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/pooling/kernel_choice.h"
#include "sim/modules/kernel_compiler_control.h"
#include "sim/modules/plugin_control.h"

namespace ml_test {
namespace {

using testing::ElementsAre;

TEST_F(PoolingTest, ReducesWindowsWhereverTheyLie) {
    using enum PoolingFunction;
    machine.UninstallModule(siblings::QnetPluginModule);
    const std::pair<const char*, Windows> cases[] = {
        {"inside", {Maximum, {2, 3, 7, 8}}},
        {"uneven padding", {Average, {2, 3, 7, 9}, {3, 4}, {2, 3}, {1, 2}, {2, 0}}},
        {"padding does not count for the maximum", {Maximum, {1, 4, 3, 3}, {2, 2}, {1, 1}, {1, 1}, {1, 1}}},
        {"over the edge", {.function = Average, .input = {1, 2, 8, 9}, .roundsUp = true}},
        {"only padding", {Maximum, {1, 2, 2, 2}, {2, 2}, {1, 1}, {3, 0}, {0, 3}}},
        {"halves", {.function = L2, .start = {1, 1}, .roundsUp = true, .type = Half, .gap = 1}},
        {"NHWC", {.function = L2, .end = {1, 1}, .inputLayout = Nhwc}},
        {"NHWC halves", {.function = Average, .start = {2, 1}, .type = Half, .inputLayout = Nhwc}},
        {"to NHWC", {.type = Half, .outputLayout = Nhwc, .gap = 2}},
    };
    for (const auto& [what, windows] : cases) {
        SCOPED_TRACE(what);
        ExpectRightPooling(DescribeWindows(windows));
    }
    ExpectRightPooling(DescribeWindows(cases[1].second), true);
}

TEST_F(PoolingTest, SumsUpALargePlaneOfEqualPixels) {
    pixels = {0.7, 0.7};
    for (const PoolingFunction function : {PoolingFunction::Average, PoolingFunction::L2})
        ExpectRightPooling(DescribeWindows({function, {1, 1, 1024, 1024}, {1024, 1024}}));
}

TEST_F(PoolingTest, StaysInsideAnInputThatIsTooSmallForTheOutput) {
    PoolingCreateDesc pooling = DescribePooling();
    pooling.OutputDesc = Packed({2, 3, 4, 5});
    ExpectRightPooling(pooling);
}

TEST_F(PoolingTest, GivesItsKernelItsOptions) {
    const Windows windows{PoolingFunction::Average, {1, 3, 11, 80}, {3, 2}, {2, 2}};
    EXPECT_THAT(ExpectRightPooling(DescribeWindows(windows)).groups, ElementsAre(2, 5, 3));
    EXPECT_EQ(
        sim::KernelCompiler().last.options,
        " -DLWG_WIDTH=32 -DLWG_HEIGHT=1 -DLWG_DEPTH=1 -DUNIT_TYPE=float -DINPUT0_SIZE_X=80 -DINPUT0_SIZE_Y=11"
        " -DINPUT0_OFFSET=0 -DINPUT0_X_PITCH=1 -DINPUT0_Y_PITCH=80 -DINPUT0_FEATURE_PITCH=880"
        " -DINPUT0_BATCH_PITCH=2640 -DINPUT0_FEATURE_NUM=3 -DSTRIDE_SIZE_X=2 -DSTRIDE_SIZE_Y=2"
        " -DPOOL_SIZE_X=2 -DPOOL_SIZE_Y=3 -DPADDING_SIZE_X=0 -DPADDING_SIZE_Y=0 -DOUTPUT_SIZE_X=40"
        " -DOUTPUT_SIZE_Y=5 -DOUTPUT_OFFSET=0 -DOUTPUT_X_PITCH=1 -DOUTPUT_Y_PITCH=40"
        " -DOUTPUT_FEATURE_PITCH=200 -DOUTPUT_BATCH_PITCH=600 -DOUTPUT_FEATURE_NUM=3 -DOUTPUT_BATCH_NUM=1"
        " -DMAX_POOLING=0 -DMAX_WITH_ARGMAX_POOLING=0 -DAVG_POOLING=1 -DL2_POOLING=0"
        " -DOUTPUT_LAYOUT_BFYX=1 -DOUTPUT_LAYOUT_BYXF=0 -DOUTPUT_LAYOUT_YXFB=0 -DDYNAMIC_KERNEL_DIVIDER"
        " -DUNIT_TYPE=float -DINPUT0_TYPE=float -DOUTPUT_TYPE=float -DFILTER_TYPE=float -DBIAS_TYPE=float");
}

// Creation refuses these layouts, so the test runs the kernel itself.
TEST_F(PoolingTest, ItsKernelTakesThePlanesFirstInOtherLayouts) {
    PoolingCreateDesc pooling = DescribeWindows({.input = {2, 24, 7, 9}});
    pooling.InputDesc = Strided({2, 24, 7, 9}, {1512, 9, 216, 1});
    const PoolingKernelChoice choice = SelectGenericPoolingKernel(pooling);
    EXPECT_EQ(choice.groupWidth, 24u);

    std::vector<TensorData> data;
    std::vector<u32> surfaces;
    for (const Tensor* tensor : pooling.Tensors()) {
        const auto [buffer, handle] = views->NewBuffer(tensor->PhysicalSizeInElements * sizeof(f32));
        data.emplace_back(*tensor, buffer->Bytes()).FillRandomly(0);
        surfaces.push_back(static_cast<u32>(handle));
    }
    const MlKernel kernel(ObjectFromHandle<Device>(app->device.Handle()), kernel_text::pooling_gpu(),
                          FormatPoolingKernelOptions(pooling, choice));
    const sim::CommandList list = NewList();
    views->BindTo(list);
    BeginMetaCommandRecording(ListFromHandle(list.Handle()));
    RecordMlKernelDispatch(ListFromHandle(list.Handle()), kernel, {surfaces, {}, choice.groups});
    Run(list);
    ExpectElements(data[1], PoolingReference(pooling.Attributes, data[0]));
}

TEST_F(PoolingTest, ReportsItsSizesAndNeedsBothTensors) {
    Operation operation = Create(sim::guid::Pooling, DescribePooling());
    EXPECT_THAT(SizesOf(operation, Stage::Initialization), ElementsAre(1152, 0, 0));
    EXPECT_THAT(SizesOf(operation, Stage::Execution), ElementsAre(1152, 288, 0, 0));
    EXPECT_THAT(SizesOf(Create(sim::guid::LegacyPooling, Legacy(DescribePooling())), Stage::Initialization),
                ElementsAre(0));
    for (const std::size_t resource : {0, 1})
        EXPECT_THAT(ErrorsWithout(operation, resource), ElementsAre(E_INVALIDARG));
}

TEST_F(PoolingTest, RefusesWhatDoesNotFitTogether) {
    // clang-format off
    ExpectRefused(sim::guid::Pooling, DescribePooling(), {
        {"more planes out than in", [](auto& d) { d.OutputDesc = Packed({2, 4, 3, 4}); }},
        {"an empty input", [](auto& d) { d.InputDesc.Size[2] = 0; }},
        {"no function", [](auto& d) { d.Attributes.Function = PoolingFunction{3}; }},
        {"an empty window", [](auto& d) { d.Attributes.WindowSize[1] = 0; }},
        {"steps beyond the limit of kernels", [](auto& d) { d.Attributes.Stride[0] = 1 << 30; }},
        {"padding beyond it", [](auto& d) { d.Attributes.StartPadding[1] = u64{1} << 32; }},
    });
    // clang-format on
}

TEST_F(PoolingTest, RandomShapesAreOfferedAndRight) {
    for (int i = 0; i < 12 && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        const Windows windows{PoolingFunction{Between(0, 2)},
                              {Between(1, 2), Between(1, 4), Between(4, 7), Between(4, 40)},
                              {Between(1, 4), Between(1, 4)},
                              {Between(1, 3), Between(1, 3)},
                              {Between(0, 2), Between(0, 2)},
                              {Between(0, 2), Between(0, 2)},
                              RandomBool(),
                              RandomBool() ? Float : Half,
                              RandomBool() ? Nchw : Nhwc};
        const PoolingCreateDesc pooling = DescribeWindows(windows);
        EXPECT_TRUE(IsOffered(sim::guid::Pooling, pooling, {windows.inputLayout, windows.outputLayout}));
        ExpectRightPooling(pooling);
    }
}

TEST_F(PoolingTest, MutationsAreRefusedOrHarmless) {
    ExpectMutationsRefusedOrHarmless(sim::guid::Pooling, {BytesOf(DescribePooling())}, 100);
}

}  // namespace
}  // namespace ml_test
