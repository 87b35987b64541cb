#include "ml/convolution/weight_reorder.h"
#include "ml/mlss/helper_shaders.h"

namespace BRIVO::MLSS {

namespace {

struct ReorderTarget {
    OperandLayout code;
    WeightLayout layout;
    bool hasSize = false;
};

constexpr WeightLayout SlicesOf(u32 size, const char* macro = nullptr) {
    return {WeightLayout::Family::Sliced, size, macro};
}

constexpr ReorderTarget ReorderTargets[] = {
    {OperandLayout::OsIyxOsv16, weight_layout::OsIyxOsv16, true},
    {OperandLayout::OsIOsv16, SlicesOf(16, "OUTPUT_LAYOUT_OS_I_OSV16")},
    {OperandLayout::OsIOsv8Ai8, SlicesOf(8, "OUTPUT_LAYOUT_OS_I_OSV8__AI8")},
    {OperandLayout::OsIOsv16Ai8, SlicesOf(16, "OUTPUT_LAYOUT_OS_I_OSV16__AI8")},
    {OperandLayout::OsIyxOsv16Rotated, SlicesOf(16, "OUTPUT_LAYOUT_OS_IYX_OSV16_ROTATE_180")},
    {OperandLayout::IYxsOsYxsv2Osv16, SlicesOf(16, "OUTPUT_LAYOUT_I_YXS_OS_YXSV2_OSV16")},
    {OperandLayout::IyXsOsXsv2Osv8Ao32, weight_layout::InterleavedOsv8, true},
    {OperandLayout::IyXsOsXsv2Osv16Ao32, weight_layout::InterleavedOsv16, true},
    {OperandLayout::Winograd2x3,
     {.family = WeightLayout::Family::Winograd, .subGroupSize = 32, .separation = 4},
     true},
    {OperandLayout::Winograd6x3, weight_layout::Winograd6x3, true},
};

ReorderTarget TargetOf(OperandLayout code) {
    const ReorderTarget* target = std::ranges::find(ReorderTargets, code, &ReorderTarget::code);
    return target != std::end(ReorderTargets) ? *target : ReorderTarget{code, SlicesOf(1)};
}

bool IsWinograd(const ReorderTarget& target) {
    return target.layout.family == WeightLayout::Family::Winograd;
}

std::string_view OutputTypeName(TensorDataType type) {
    constexpr std::string_view Names[] = {"float", "half", "uint", "int", "", "", "unsigned char", "char"};
    return DataTypeBit(type) != 0 ? Names[static_cast<u64>(type)] : "unknown";
}

TensorDataType ReorderedTypeOf(const TensorShape& filter, const ReorderTarget& target,
                               const MlssSettings& settings) {
    const bool narrows = filter.DataType == TensorDataType::Float32 && IsWinograd(target) &&
                         settings.EnableWinogradFP16Weight != 0;
    return narrows ? TensorDataType::Float16 : filter.DataType;
}

// Takes no constants: the offsets are build options too.
class WeightReorder final : public ShaderImpl {
  public:
    WeightReorder(const MetaCommandTensorDesc& filter, const ReorderTarget& target,
                  const MlssSettings& settings)
        : ShaderImpl(
              EntryOf(IsWinograd(target) ? KernelId::ReorderWeightsWinograd : KernelId::ReorderWeights)),
          target_(target),
          outputType_(ReorderedTypeOf(filter, target, settings)) {
        const ConvTensor weights = ConvTensor::Of(filter);
        block_ = {
            SourceOfEntry(),
            {FillWeightReorderParams(weights, filter.DataType == TensorDataType::Float16, target.layout),
             target.code, DataTypeBit(outputType_)}};
        localSizes_ = {target.layout.subGroupSize};
        groups_ = WeightReorderGroups(weights, target.layout);
        inputs_[0] = {PhysicalBytes(filter), &block_.params.words.inputOffset};
        output_ = {target.hasSize ? WeightReorderOutputSize(weights, target.layout, outputType_) : 0,
                   &block_.params.words.outputOffset};
        Expose(block_, NoConstants());
    }

    std::string GetBuildOptions() const override {
        BuildOptions options;
        DefineWeightReorderParams(options, block_.params.words);
        const bool isPlain = target_.code == OperandLayout::AsDescribed;
        const bool isImage = target_.code == OperandLayout::Image2D;
        if (!isImage) options.Define("OUTPUT_SIMPLE", isPlain);
        if (!isPlain) options.Define("OUTPUT_LAYOUT_IMAGE_2D_WEIGHTS_C1_B_FYX", isImage);
        if (target_.layout.macro != nullptr) options.Define(target_.layout.macro);
        if (IsWinograd(target_)) options.Define("SEP_TYPE", target_.layout.separation);
        return options.Define("INPUT0_TYPE", block_.params.words.isHalf ? "half" : "float")
            .Define("OUTPUT_TYPE", OutputTypeName(outputType_))
            .Text();
    }

  private:
    struct NoConstants {};
    struct Params {
        WeightReorderParams words;
        OperandLayout layout;
        u32 outputType;
        u32 zero;
    };

    ReorderTarget target_;
    TensorDataType outputType_;
    ParameterBlock<Params> block_;
    static_assert(sizeof block_ == 116);
};

}  // namespace

MlssShaderHandle CreateWeightReorderShader(const MetaCommandTensorDesc& filter, OperandLayout layout,
                                           const MlssSettings& settings) {
    return std::make_unique<WeightReorder>(filter, TargetOf(layout), settings);
}

}  // namespace BRIVO::MLSS
