#include "cmdlist/entry.h"
#include "ml/kernels/ml_kernel.h"
#include "ml/mlss/buffer_plan.h"
#include "ml/mlss/convolution_shaders.h"
#include "ml/mlss/gemm_shaders.h"
#include "ml/mlss/helper_shaders.h"
#include "tests/ml/convolution_reference.h"
#include "tests/ml/mlss/selecting.h"
#include "tests/ml/operation.h"

// Compiles shaders with their own options and runs them at planned offsets, using only what they report.

namespace ml_test {
namespace {

// Does what the caller has to do with a selected shader, with buffers of exactly the planned sizes.
class PlannedRun {
  public:
    PlannedRun(Device& device, Views& views, const sim::CommandList& list, ShaderImpl& shader,
               const TensorList<Tensor, 4>& tensors)
        : device_(device),
          views_(views),
          list_(ListFromHandle(list.Handle())),
          shader_(shader),
          tensors_(tensors) {
        const PlannedBytes bytes = PlanMlssShaderResources(shader, tensors);
        persistent_ = NewBuffer(bytes.persistent);
        temporary_ = NewBuffer(bytes.temporary);
        for (u32 i = 0; i < Operand::Count; ++i) MakeTensor(i);
        views.BindTo(list);
        BeginMetaCommandRecording(list_);
        RecordAll();
    }

    const TensorData& Data(u32 operand) const { return data_[operand]; }
    void ExpectNothingElseChanged() const {
        for (const GuardedBuffer* buffer : buffers_) EXPECT_TRUE(buffer->IsIntact());
    }

  private:
    Views::View NewBuffer(u64 bytes) {
        const Views::View view = views_.NewBuffer(base::AlignUp(bytes, sizeof(u32)));
        if (view.buffer != nullptr) buffers_.push_back(view.buffer);
        return view;
    }

    void MakeTensor(u32 operand) {
        const Tensor* tensor = tensors_[operand];
        if (tensor == nullptr) return void(data_.emplace_back(TensorShape{}, std::span<u8>()));
        own_[operand] = NewBuffer(TensorSpanBytes(*tensor));
        GuardedBuffer& buffer = *own_[operand].buffer;
        const TensorData& data = data_.emplace_back(*tensor, buffer.Bytes());
        if (operand == Operand::Output)
            return ForEachIndex(*tensor, [&](const Index& index) { buffer.Release(data.Element(index)); });
        data.FillRandomly(operand);
        buffer.Remember();
    }

    void RecordAll() {
        std::map<u32, Views::View> arguments;  // by their slots, of which some may stay empty
        const auto slot = [&](u32 role) {
            return shader_.ArgumentSlots().empty() ? role : shader_.ArgumentSlots()[role];
        };
        for (const u32 operand : {Operand::Input, Operand::Filter, Operand::Bias}) {
            const u32 index = shader_.SwapsOperands() && operand < 2 ? 1 - operand : operand;
            if (tensors_[operand] != nullptr) arguments[slot(index)] = Prepare(operand, index);
        }
        arguments[slot(Operand::Output)] = own_[Operand::Output];
        if (const ShaderImpl* mask = shader_.GetMaskShader()) {
            Release(persistent_, Operand::Input, mask->GetOutputOffset(), mask->GetOutputSizeInBytes());
            Record(*mask, {persistent_});
            arguments[slot(Operand::Count)] = persistent_;
        }
        std::vector<Views::View> buffers;
        for (const auto& [place, view] : arguments) buffers.push_back(view);
        EXPECT_EQ(buffers.size(), shader_.BufferArgumentCount());
        Record(shader_, buffers);
    }

    // Returns the buffer in which the shader finds the operand.
    Views::View Prepare(u32 operand, u32 index) {
        const Tensor& tensor = *tensors_[operand];
        const bool isKept = tensor.Flags != TensorFlags::None;
        const ShaderImpl* helper = shader_.GetHelperShader(index);
        if (helper == nullptr && !isKept) return own_[operand];

        const MlssShaderHandle copy = CreateCopyShader(tensor);
        copy->SetOutputOffset(shader_.GetInputOffset(index));
        const Views::View& target = isKept ? persistent_ : temporary_;
        Release(target, operand, shader_.GetInputOffset(index),
                helper != nullptr ? helper->GetOutputSizeInBytes() : TensorSpanBytes(tensor));
        Record(helper != nullptr ? *helper : *copy, {own_[operand], target});
        return target;
    }

    void Release(const Views::View& view, u32 operand, u64 offset, u64 bytes) const {
        offset *= TensorDataTypeSize(tensors_[operand]->DataType);
        ASSERT_LE(offset + bytes, view.buffer->Bytes().size());
        view.buffer->Release(view.buffer->Bytes().subspan(offset, bytes));
    }

    void Record(const ShaderImpl& shader, const std::vector<Views::View>& buffers) {
        const MlKernel& kernel =
            kernels_.emplace_back(device_, shader.Entry().Source(), shader.GetBuildOptions());
        std::vector<u32> surfaces, constants(shader.RootConstantCount());
        for (const Views::View& buffer : buffers) surfaces.push_back(static_cast<u32>(buffer.handle));
        ThreadGroups groups;
        for (u32 i = 0; i < shader.DispatchCount(); ++i) {
            shader.GetDispatchArguments(i, constants, groups,
                                        i == 0 ? DispatchMode::Whole : DispatchMode::OffsetsOnly);
            RecordMlKernelDispatch(list_, kernel, {surfaces, constants, groups, true});
        }
    }

    Device& device_;
    Views& views_;
    CommandList& list_;
    ShaderImpl& shader_;
    TensorList<Tensor, 4> tensors_;
    Views::View persistent_, temporary_;
    std::array<Views::View, 4> own_{};
    std::vector<GuardedBuffer*> buffers_;
    std::vector<TensorData> data_;
    std::deque<MlKernel> kernels_;
};

struct ResultCase {
    const char* name;
    u32 kernel;
    Operator description;
    std::vector<Setting> settings = {};
    // Kernels that no selector chooses for such a description are created directly.
    bool isSelected = true;
};

Operator ScaledProduct(const Product& product, std::string_view kept = "") {
    return Changed(DescribeGemm(product), [&](GemmCreateDesc& gemm) {
        gemm.Attributes.Alpha = -0.75f;
        gemm.Attributes.Beta = 1.5f;
        if (kept.find('A') != kept.npos) gemm.ADesc.Flags = StaticData;
        if (kept.find('B') != kept.npos) gemm.BDesc.Flags = ManagedData;
        if (kept.find('C') != kept.npos) gemm.CDesc.Flags = ManagedData;
    });
}

std::vector<ResultCase> ResultCases() {
    using enum ActivationFunction;
    const auto pointwise = [](u64 side, u64 filters) {
        return Layer{.input = {1, 8, side, side},
                     .filters = filters,
                     .window = {1, 1},
                     .start = {0, 0},
                     .filter = StaticData,
                     .bias = StaticData};
    };
    const auto forced = [](u32 kernel) {
        return std::vector{NoHeuristics, {"ForceConvolutionMetaCommandShader", kernel}};
    };
    return {
        {"DirectPadded", 1,
         Layer{.input = {2, 3, 9, 11},
               .filters = 19,
               .start = {1, 2},
               .end = {0, 1},
               .stride = {2, 1},
               .dilation = {1, 2},
               .bias = Changing,
               .activation = Activated(LeakyRelu, 0.125f),
               .gap = 1}},
        {"DirectMaskedHalfKept", 1,
         Layer{
             .input = {1, 2, 33, 35}, .filters = 3, .type = Half, .filter = ManagedData, .bias = StaticData}},
        {"DirectMaskedWithoutBias", 1, Layer{.input = {2, 2, 33, 33}, .filters = 2, .outputLayout = Nhwc}},
        {"DirectMaskOff",
         1,
         Layer{.input = {1, 2, 33, 33}, .filters = 2, .bias = Changing},
         {{"EnableMask", 0}}},
        {"DirectSeesOnlyPadding", 1,
         Layer{.input = {1, 2, 1, 1},
               .filters = 2,
               .window = {1, 1},
               .start = {1, 1},
               .stride = {3, 3},
               .bias = Changing}},
        {"DirectOutputPadding", 1,
         Changed(Layer{.input = {1, 2, 6, 6}, .filters = 2, .start = {0, 0}, .bias = Changing, .gap = 8},
                 [](auto& c) {
                     c.OutputDesc = Packed({1, 2, 5, 5});
                     c.Attributes.OutputPadding = {0, 0, 1, 1};
                 })},
        {"GemmLikeTuned", 2,
         Layer{.input = {1, 16, 56, 56}, .filters = 64, .window = {1, 1}, .start = {0, 0}, .bias = Changing}},
        {"GemmLikePadded",
         2,
         Layer{.input = {2, 3, 9, 7},
               .filters = 35,
               .stride = {2, 1},
               .filter = StaticData,
               .bias = Changing,
               .gap = 1},
         {},
         false},
        {"GemmLikeMaskedHalf",
         3,
         Layer{.input = {2, 2, 33, 34},
               .filters = 3,
               .start = {2, 0},
               .end = {0, 2},
               .type = Half,
               .outputLayout = Nhwc,
               .bias = Changing,
               .activation = Activated(Relu)},
         {},
         false},
        {"WinogradKept", 5,
         WithGapsInInput({.input = {2, 16, 15, 15},
                          .filters = 32,
                          .layout = Nhwc,
                          .outputLayout = Nchw,
                          .filter = StaticData,
                          .bias = StaticData,
                          .activation = Activated(Tanh)})},
        {"WinogradFloatWeights",
         5,
         Layer{.input = {1, 16, 9, 7},
               .filters = 16,
               .start = {0, 0},
               .layout = Nhwc,
               .activation = Activated(Linear, -1.5f, 0.25f)},
         {NoHeuristics, {"EnableWinogradFP16Weight", 0}}},
        {"WinogradSmallTiles",
         4,
         Layer{.input = {1, 16, 9, 5}, .filters = 16, .layout = Nhwc, .outputLayout = Nchw, .bias = Changing},
         {},
         false},
        {"ProductOfColumns",
         7,
         Layer{.input = {1, 3, 7, 6}, .filters = 5, .dilation = {2, 1}, .bias = StaticData},
         {AnyShapeAsProduct}},
        {"ProductInWholeTiles",
         8,
         Layer{.input = {1, 16, 8, 4}, .filters = 32, .window = {1, 1}, .start = {0, 0}, .bias = Changing},
         {AnyShapeAsProduct}},
        {"ProductOfACorner",
         7,
         Changed(
             Layer{.input = {1, 3, 5, 5}, .filters = 2, .window = {1, 1}, .start = {0, 0}, .bias = Changing},
             [](auto& c) { c.OutputDesc = Packed({1, 2, 4, 3}); }),
         {AnyShapeAsProduct}},
        {"Product1x16", 13, pointwise(5, 19), forced(13)},
        {"Product2x16", 14, pointwise(5, 19), forced(14)},
        {"Product2x16x4", 15, pointwise(5, 70), forced(15)},
        {"Batches", 7, ScaledProduct({37, 35, 5, "NN", Float, true, 2, 3, 1}, "AC"), {ManyDispatches}},
        {"TransposedA", 10, ScaledProduct({33, 9, 7, "TN", Float, true}, "B")},
        {"TransposedBoth", 11, ScaledProduct({9, 35, 7, "TT"})},
        {"Half", 12, ScaledProduct({35, 67, 9, "NN", Half, true}, "ABC")},
        {"MatricesTimesColumns", 17, ScaledProduct({9, 1, 21, "NN", Float, true, 2, 3}, "AB")},
        {"RowsTimesTransposedMatrices", 17, ScaledProduct({1, 5, 21, "NT", Float, true, 2, 1, 1}, "AB")},
        {"HalfRowTimesTransposedMatrix", 18, ScaledProduct({1, 5, 21, "NT", Half}, "B")},
        {"TransposedMatrixTimesColumn", 16, ScaledProduct({7, 1, 19, "TN", Float, true}, "B"), {}, false},
    };
}

MlssShaderHandle ShaderFor(const ResultCase& each) {
    Selecting selecting(&ModernGpu, each.settings);
    if (each.isSelected) return selecting.Select(each.description);
    const auto kernel = static_cast<KernelId>(each.kernel);
    if (const auto* gemm = std::get_if<GemmCreateDesc>(&each.description))
        return CreateGemmShader(EntryOf(kernel), NormalizeGemmDesc(*gemm));
    const MlssConvolutionDesc convolution =
        NormalizeConvolutionDesc(std::get<ConvolutionCreateDesc>(each.description));
    selecting.settings.MaskSuppressed = 0;
    if (kernel == KernelId::Winograd2x3) return CreateWinogradShader(kernel, convolution, selecting.settings);
    return CreateGemmLikeShader(convolution, selecting.settings);
}

class MlssResultTest : public MlTest, public testing::WithParamInterface<ResultCase> {};

TEST_P(MlssResultTest, EqualsTheReference) {
    const ResultCase& each = GetParam();
    const MlssShaderHandle shader = ShaderFor(each);
    ASSERT_NE(shader, nullptr);
    ASSERT_EQ(static_cast<u32>(shader->Entry().Id), each.kernel);
    const bool isWinograd = each.kernel == 4 || each.kernel == 5;
    const bool isMasked = std::string_view(each.name).find("Masked") != std::string_view::npos;
    EXPECT_EQ(shader->GetMaskShader() != nullptr, isMasked || isWinograd);

    const sim::CommandList list = NewList();
    const PlannedRun run(
        ObjectFromHandle<Device>(app->device.Handle()), *views, list, *shader,
        std::visit([](const auto& description) { return description.Tensors(); }, each.description));
    Run(list);

    const TensorData &first = run.Data(0), &second = run.Data(1), &third = run.Data(2);
    const auto* gemm = std::get_if<GemmCreateDesc>(&each.description);
    const bool hasHalfWeights = shader->GetBuildOptions().find("FP32_WEIGHTS=0") != std::string::npos;
    ExpectElements(run.Data(Operand::Output),
                   gemm != nullptr
                       ? GemmReference(*gemm, first, second, third)
                       : ConvolutionReference(std::get<ConvolutionCreateDesc>(each.description), first,
                                              second, third, hasHalfWeights ? HalfWinogradTermError : 0));
    run.ExpectNothingElseChanged();
}

INSTANTIATE_TEST_SUITE_P(, MlssResultTest, testing::ValuesIn(ResultCases()),
                         [](const auto& each) { return each.param.name; });

}  // namespace
}  // namespace ml_test
