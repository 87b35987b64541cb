#include "ml/mlss/convolution_shaders.h"

#include "ml/build_options.h"
#include "ml/convolution/blocking.h"
#include "ml/convolution/input_passes.h"
#include "ml/mlss/helper_shaders.h"
#include "ml/tensor_options.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;
using namespace Spatial;

// The parts that the parameter blocks of the direct and the GEMM-like shader have in common. No kernel of the
// catalogue supports grouped convolutions, so each filter covers all input channels.

struct Pitches {
    u32 x, y, feature, batch;

    static Pitches Of(const ConvTensor& tensor) {
        return {tensor.stride[Width], tensor.stride[Height], tensor.stride[Channel], tensor.stride[Batch]};
    }
    void Define(BuildOptions& options, const std::string& tensor) const {
        options.Define(tensor + "_X_PITCH", x)
            .Define(tensor + "_Y_PITCH", y)
            .Define(tensor + "_FEATURE_PITCH", feature)
            .Define(tensor + "_BATCH_PITCH", batch);
    }
};

struct XAndY {
    u32 x, y;

    static XAndY Of(const ConvAxes& axes) { return {axes[X], axes[Y]}; }
    static XAndY SizeOf(const ConvTensor& tensor) { return {tensor.size[Width], tensor.size[Height]}; }
    void Define(BuildOptions& options, const std::string& name) const {
        options.Define(name + "_X", x).Define(name + "_Y", y);
    }
};

struct ImageWords {
    XAndY size;
    u32 offset;
    Pitches pitches;
    u32 features;

    static ImageWords Of(const ConvTensor& image) {
        return {XAndY::SizeOf(image), 0, Pitches::Of(image), image.size[Channel]};
    }
    void Define(BuildOptions& options, const std::string& tensor) const {
        size.Define(options, tensor + "_SIZE");
        options.Define(tensor + "_OFFSET", offset);
        pitches.Define(options, tensor);
        options.Define(tensor + "_FEATURE_NUM", features);
    }
};

struct FilterWords {
    u32 inputFeatures, outputFeatures, offset, xPitch, yPitch, ofmPitch, ifmPitch;

    static FilterWords Of(const ConvTensor& filter) {
        const auto [outputs, inputs, height, width] = filter.size;
        return {inputs, outputs, 0, 1, width, width * height * inputs, width * height};
    }
};

struct BiasWords {
    u32 offset;
    Pitches pitches;
    u32 isPerFeature;

    static BiasWords Of(const MlssConvolutionDesc& convolution, const Pitches& pitches) {
        const auto& bias = convolution.BiasDesc;
        return {0, pitches,
                bias.IsPresent() && TensorElementCount(bias) != TensorElementCount(convolution.OutputDesc)};
    }
};

// The window and the output.
struct OutputWords {
    XAndY stride, filterSize, padding;
    ImageWords image;
    u32 batches;
    u32 inputOffsetWithPadding;

    static OutputWords Of(const ConvolutionShape& shape) {
        return {XAndY::Of(shape.stride), XAndY::SizeOf(shape.filter), XAndY::Of(shape.startPadding),
                ImageWords::Of(shape.output), shape.output.size[Batch]};
    }
    void Define(BuildOptions& options) const {
        stride.Define(options, "STRIDE_SIZE");
        filterSize.Define(options, "FILTER_SIZE");
        padding.Define(options, "PADDING_SIZE");
        image.Define(options, "OUTPUT");
        options.Define("OUTPUT_BATCH_NUM", batches)
            .Define("INPUT0_OFFSET_WITH_PADDING", inputOffsetWithPadding);
    }
};

struct OutputPaddingWords {
    XAndY pixels;
    u32 feature, batch;

    static OutputPaddingWords Of(const ConvolutionAttributes& attributes) {
        return {{Word(attributes.OutputPadding[Width]), Word(attributes.OutputPadding[Height])}};
    }
    void Define(BuildOptions& options) const {
        pixels.Define(options, "OUTPUT_PADDING");
        options.Define("OUTPUT_PADDING_FEATURE", feature).Define("OUTPUT_PADDING_BATCH", batch);
    }
};

struct UnitWords {
    u32 isHalf;
    Activation activation;

    TensorDataType Type() const { return isHalf ? TensorDataType::Float16 : TensorDataType::Float32; }
};

template <class Params>
ForOperands<u32*> OffsetWordsOf(Params& params) {
    return {&params.input.offset, &params.filter.offset, &params.bias.offset, &params.output.image.offset};
}

MlssShaderHandle MaskIf(bool isAllowed, const MlssConvolutionDesc& convolution) {
    return isAllowed && convolution.PaddingNeeded ? CreateMaskShader(convolution) : nullptr;
}

struct BfyxConvolutionParams {
    u32 subGroupSize;
    u32 inputBlockWidth, inputBlockArraySize, outputBlockWidth, outputBlockHeight;
    u32 leftovers, prefetch;
    u32 hasBias, biasPerOutput, hasMask;
    UnitWords unit;
    ImageWords input;  // with the pitches of the padded input, even if a mask replaces it
    u32 paddedWidth, paddedHeight;
    Pitches unpadded;
    XAndY dilation;
    FilterWords filter;
    BiasWords bias;
    OutputWords output;
    OutputPaddingWords outputPadding;
    u32 zero;
};

class ConvolutionShaderBFYX_OS_IYX_OSV16 final : public ConvolutionShader {
  public:
    ConvolutionShaderBFYX_OS_IYX_OSV16(const MlssConvolutionDesc& convolution, const MlssSettings& settings)
        : ConvolutionShader(KernelId::Direct, convolution, settings, OperandLayout::OsIyxOsv16,
                            MaskIf(settings.EnableMask == 1, convolution)) {
        const ConvolutionShape& shape = convolution.Shape;
        const ConvTensor& padded = convolution.PaddedInputDesc;
        const BfyxDispatch blocking = ComputeBfyxDispatch(shape);
        localSizes_ = {1, 1, BfyxDispatch::SubGroupSize};
        groups_ = blocking.groups;
        block_.source = SourceOfEntry();
        block_.params = {
            .subGroupSize = BfyxDispatch::SubGroupSize,
            .inputBlockWidth = Word(blocking.inputBlockWidth),
            .inputBlockArraySize = Word(blocking.inputBlockArraySize),
            .outputBlockWidth = blocking.outputBlockWidth,
            .outputBlockHeight = blocking.outputBlockHeight,
            .leftovers = blocking.leftovers,
            .prefetch = blocking.prefetch,
            .hasBias = convolution.BiasDesc.IsPresent(),
            .hasMask = mask_ != nullptr,
            .unit = {shape.IsHalf(), DecodeOptionalActivation(convolution.Attributes.Activation)},
            .input = ImageWords::Of(padded),
            .paddedWidth = padded.stride[Height],
            .paddedHeight = padded.stride[Channel] / padded.stride[Height],
            .unpadded = Pitches::Of(shape.input),
            .dilation = XAndY::Of(shape.dilation),
            .filter = FilterWords::Of(shape.filter),
            .bias = BiasWords::Of(convolution, {.feature = Word(convolution.BiasDesc.Stride[Channel])}),
            .output = OutputWords::Of(shape),
            .outputPadding = OutputPaddingWords::Of(convolution.Attributes)};
        Publish(convolution, block_, OffsetWordsOf(block_.params));
    }

    std::string GetBuildOptions() const override {
        BuildOptions options;
        DefineBlocking(options);
        DefineLayouts(options);
        DefineElementTypes(options, {"UNIT", "INPUT0", "OUTPUT", "FILTER", "BIAS"},
                           block_.params.unit.Type());
        return options.Text();
    }

  private:
    void DefineBlocking(BuildOptions& options) const {
        const BfyxConvolutionParams& params = block_.params;
        options.Define("OUTPUT_BLOCK_WIDTH", params.outputBlockWidth)
            .Define("OUTPUT_BLOCK_HEIGHT", params.outputBlockHeight)
            .Define("IN_BLOCK_WIDTH", params.inputBlockWidth)
            .Define("PREFETCH", params.prefetch)
            .Define("IN_BLOCK_ARRAY_SIZE", params.inputBlockArraySize)
            .Define("SUB_GROUP_SIZE", params.subGroupSize)
            .Define("BIAS_TERM", params.hasBias)
            .Define("MASK_TERM", params.hasMask);
        if (params.leftovers != 0) options.Define("LEFTOVERS", params.leftovers);
        DefineUnitType(options, params.unit.Type());
        options.Define("MASK_TYPE", MaskTypeName(params.unit.Type()));
        DefineActivation(options, params.unit.activation);
    }

    void DefineLayouts(BuildOptions& options) const {
        const BfyxConvolutionParams& params = block_.params;
        params.input.Define(options, "INPUT0");
        params.unpadded.Define(options, "INPUT_ORIG");
        options.Define("INPUT_PADDED_WIDTH", params.paddedWidth)
            .Define("INPUT_PADDED_HEIGHT", params.paddedHeight);
        params.dilation.Define(options, "DILATION_SIZE");
        options.Define("FILTER_IFM_NUM", params.filter.inputFeatures)
            .Define("FILTER_OFM_NUM", params.filter.outputFeatures)
            .Define("FILTER_OFFSET", params.filter.offset)
            .Define("FILTER_X_PITCH", params.filter.xPitch)
            .Define("FILTER_Y_PITCH", params.filter.yPitch)
            .Define("FILTER_OFM_PITCH", params.filter.ofmPitch)
            .Define("FILTER_IFM_PITCH", params.filter.ifmPitch)
            .Define("BIAS_OFFSET", params.bias.offset);
        params.bias.pitches.Define(options, "BIAS");
        options.Define("BIAS_PER_OFM", params.bias.isPerFeature);
        params.output.Define(options);
        params.outputPadding.Define(options);
    }

    ParameterBlock<BfyxConvolutionParams> block_;
    static_assert(sizeof block_ == 272);
};

struct GemmLikeConvolutionParams {
    u32 subGroupSize, hasLeftovers, alignedFeatures, halfFilterWidth;
    u32 hasBias, biasPerOutput;
    UnitWords unit;
    ImageWords input;  // with the pitches of the unpadded input if there is a mask
    u32 inputBatches;
    XAndY dilation;
    FilterWords filter;
    BiasWords bias;
    OutputWords output;
    u32 hasOutputPadding;
    OutputPaddingWords outputPadding;
    u32 globalSizeX;
    u32 maskColumns;  // 0 without a mask
};

class ConvolutionGemmLikeShader final : public ConvolutionShader {
  public:
    ConvolutionGemmLikeShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings,
                              bool isHalf)
        : ConvolutionShader(isHalf ? KernelId::GemmLikeHalf : KernelId::GemmLike, convolution, settings,
                            isHalf ? OperandLayout::IyXsOsXsv2Osv16Ao32 : OperandLayout::IyXsOsXsv2Osv8Ao32,
                            MaskIf(settings.EnableMask == 1 && settings.MaskSuppressed == 0, convolution)) {
        const ConvolutionShape& shape = convolution.Shape;
        const ConvolutionAttributes& attributes = convolution.Attributes;
        const GemmLikeDispatch blocking = ComputeGemmLikeDispatch(shape);
        const u32 biasPitch =
            convolution.BiasDesc.IsPresent() ? Word(convolution.BiasDesc.Stride[Channel]) : 1;
        localSizes_ = {1, blocking.subGroupSize, 1};
        groups_ = blocking.groups;
        block_.source = SourceOfEntry();
        block_.params = {
            .subGroupSize = blocking.subGroupSize,
            .hasLeftovers = blocking.hasLeftovers,
            .alignedFeatures = blocking.alignedChannels,
            .halfFilterWidth = shape.filter.size[Width] / 2,
            .hasBias = convolution.BiasDesc.IsPresent(),
            .unit = {isHalf, attributes.Activation.IsPresent() ? ActivationOf(attributes.Activation)
                                                               : Activation{.first = 0}},
            .input = ImageWords::Of(mask_ != nullptr ? shape.input : convolution.PaddedInputDesc),
            .inputBatches = shape.input.size[Batch],
            .dilation = XAndY::Of(shape.dilation),
            .filter = FilterWords::Of(shape.filter),
            .bias = BiasWords::Of(convolution, {.feature = biasPitch, .batch = 1}),
            .output = OutputWords::Of(shape),
            .hasOutputPadding = !HasNoOutputPadding(attributes),
            .outputPadding = OutputPaddingWords::Of(attributes),
            .globalSizeX = blocking.groups.x,
            .maskColumns = mask_ != nullptr ? convolution.PaddedInputDesc.stride[Height] : 0};
        Publish(convolution, block_, OffsetWordsOf(block_.params));
    }

    std::string GetBuildOptions() const override {
        BuildOptions options;
        DefineBlocking(options);
        DefineLayouts(options);
        return options.Define("INPUT_BUFFER_WIDTH_PADDED").Define("INPUT_BUFFER_HEIGHT_PADDED").Text();
    }

  private:
    void DefineBlocking(BuildOptions& options) const {
        const GemmLikeConvolutionParams& params = block_.params;
        options.Define("FILTER_SIZE_X_DIV2", params.halfFilterWidth)
            .Define("ALIGNED_OFM", params.alignedFeatures)
            .Define("SUB_GROUP_SIZE", params.subGroupSize)
            .Define("BIAS_TERM", params.hasBias);
        if (params.maskColumns != 0) {
            options.Define("MASK_TERM", 1)
                .Define("MASK_TYPE", MaskTypeName(params.unit.Type()))
                .Define("INPUT_PADDED_WIDTH", params.maskColumns);
        }
        if (params.hasLeftovers) options.Define("LEFTOVERS", params.hasLeftovers);
        DefineUnitType(options, params.unit.Type());
        DefineActivation(options, params.unit.activation);
    }

    void DefineLayouts(BuildOptions& options) const {
        const GemmLikeConvolutionParams& params = block_.params;
        params.input.Define(options, "INPUT0");
        options.Define("INPUT0_BATCH_NUM", params.inputBatches);
        params.dilation.Define(options, "DILATION_SIZE");
        options.Define("FILTER_OFFSET", params.filter.offset)
            .Define("BIAS_OFFSET", params.bias.offset)
            .Define("BIAS_FEATURE_PITCH", params.bias.pitches.feature)
            .Define("BIAS_BATCH_PITCH", params.bias.pitches.batch)
            .Define("BIAS_PER_OFM", params.bias.isPerFeature);
        params.output.Define(options);
        params.outputPadding.Define(options);
        options.Define("OUTPUT_PADDING", params.hasOutputPadding).Define("GLOBAL_SIZE_X", params.globalSizeX);
    }

    ParameterBlock<GemmLikeConvolutionParams> block_;
    static_assert(sizeof block_ == 244);
};

}  // namespace

ConvolutionShader::ConvolutionShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                                     const MlssSettings& settings, OperandLayout weights,
                                     MlssShaderHandle mask)
    : ShaderImpl(EntryOf(kernel)) {
    static constexpr u32 Slots[] = {0, 2, 3, 1, 4};
    argumentSlots_ = Slots;
    mask_ = std::move(mask);
    if (convolution.PaddingNeeded && mask_ == nullptr)
        SetHelper(Operand::Input, OperandLayout::Padded, CreatePaddingShader(convolution));
    SetHelper(Operand::Filter, weights, CreateWeightReorderShader(convolution.FilterDesc, weights, settings));
}

MlssShaderHandle CreateDirectShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings) {
    return std::make_unique<ConvolutionShaderBFYX_OS_IYX_OSV16>(convolution, settings);
}

MlssShaderHandle CreateGemmLikeShader(const MlssConvolutionDesc& convolution, const MlssSettings& settings) {
    return std::make_unique<ConvolutionGemmLikeShader>(convolution, settings, convolution.Shape.IsHalf());
}

}  // namespace BRIVO::MLSS
