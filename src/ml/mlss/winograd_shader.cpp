#include "ml/build_options.h"
#include "ml/convolution/blocking.h"
#include "ml/convolution/input_passes.h"
#include "ml/convolution/weight_reorder.h"
#include "ml/mlss/convolution_shaders.h"
#include "ml/mlss/helper_shaders.h"

namespace BRIVO::MLSS {

namespace {

using namespace Axis;

struct WinogradConvolutionParams {
    u32 subGroupSize, hasBias, isHalf;
    u32 inputOffset, inputFeatures, paddedWidth, paddedHeight;
    u32 tileColumns, filterRows, outputFeatures, filterOffset;
    u32 biasOffset, biasFeaturePitch;
    u32 outputOffset, width, height;
    u32 isInputNhwc, isOutputNhwc;
    u32 hasOutputPadding, outputPaddingX, outputPaddingY;
    u32 parameterOffset, hasFloatWeights;
    u32 zero;
};

// There is no option for the input's offset: the input, or its padded copy, always comes first in its buffer.
class ConvolutionWinogradShader final : public ConvolutionShader {
  public:
    ConvolutionWinogradShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                              const MlssSettings& settings)
        : ConvolutionShader(kernel, convolution, settings, OperandLayout::Winograd6x3, nullptr) {
        constexpr u32 SubGroupSize = WinogradBlocking::SubGroupSize, SmallTile = 4;
        const bool hasSmallTiles = kernel == KernelId::Winograd2x3,
                   isNhwc = convolution.IsNhwc(Operand::Input);
        const ConvolutionShape& shape = convolution.Shape;
        const ConvolutionAttributes& attributes = convolution.Attributes;
        const PaddingConstants padded = PaddingConstants::Of(shape, convolution.PaddedInputDesc, isNhwc);
        mask_ = CreateWinogradParamShader(convolution);
        localSizes_ = {SubGroupSize, 1, SubGroupSize};
        groups_ = WinogradGroups(shape, hasSmallTiles ? SmallTile : WinogradBlocking::TileHeight);
        block_.source = SourceOfEntry();
        WinogradConvolutionParams& params =
            block_.params = {.subGroupSize = SubGroupSize,
                             .hasBias = convolution.BiasDesc.IsPresent(),
                             .isHalf = shape.IsHalf(),
                             .inputFeatures = shape.input.size[Channel],
                             .paddedWidth = padded.outputWidth,
                             .paddedHeight = padded.outputHeight,
                             .tileColumns = hasSmallTiles ? SmallTile : weight_layout::Winograd6x3.separation,
                             .filterRows = shape.filter.size[Height],
                             .outputFeatures = shape.output.size[Channel],
                             .biasFeaturePitch = Word(convolution.BiasDesc.Stride[Channel]),
                             .width = shape.output.size[Width],
                             .height = shape.output.size[Height],
                             .isInputNhwc = isNhwc,
                             .isOutputNhwc = isNhwc && convolution.IsNhwc(Operand::Output),
                             .hasOutputPadding = !HasNoOutputPadding(attributes),
                             .outputPaddingX = Word(attributes.OutputPadding[Width]),
                             .outputPaddingY = Word(attributes.OutputPadding[Height]),
                             .hasFloatWeights = settings.EnableWinogradFP16Weight == 0};
        Publish(convolution, block_,
                {&params.inputOffset, &params.filterOffset, &params.biasOffset, &params.outputOffset});
    }

    std::string GetBuildOptions() const override {
        const WinogradConvolutionParams& params = block_.params;
        const std::string_view type = params.isHalf ? "half" : "float";
        return BuildOptions()
            .Define("BIAS_TERM", params.hasBias)
            .Define("INPUT0_FEATURE_NUM", params.inputFeatures)
            .Define("INPUT_PADDED_WIDTH", params.paddedWidth)
            .Define("INPUT_PADDED_HEIGHT", params.paddedHeight)
            .Define("FILTER_OFM_NUM", params.outputFeatures)
            .Define("FILTER_OFFSET", params.filterOffset)
            .Define("BIAS_OFFSET", params.biasOffset)
            .Define("BIAS_FEATURE_PITCH", params.biasFeaturePitch)
            .Define("KROWSW", params.filterRows)
            .Define("KCOLSW", params.tileColumns)
            .Define("INOUT_WIDTH", params.width)
            .Define("INOUT_HEIGHT", params.height)
            .Define("INPUT0_LAYOUT_BYXF", params.isInputNhwc)
            .Define("OUTPUT_LAYOUT_BYXF", params.isOutputNhwc)
            .Define("OUTPUT_OFFSET", params.outputOffset)
            .Define("OUTPUT_PADDING_X", params.outputPaddingX)
            .Define("OUTPUT_PADDING_Y", params.outputPaddingY)
            .Define("OUTPUT_PADDING", params.hasOutputPadding)
            .Define("WINO_PARAMS_OFFSET", params.parameterOffset)
            .Define("UNIT_TYPE", type)
            .Define("INPUT0_TYPE", type)
            .Define("OUTPUT_TYPE", type)
            .Define("FILTER_TYPE", params.hasFloatWeights ? type : "half")
            .Define("BIAS_TYPE", type)
            .Define("FP32_WEIGHTS", params.hasFloatWeights)
            .Text();
    }

  private:
    ParameterBlock<WinogradConvolutionParams> block_;
    static_assert(sizeof block_ == 112);
};

}  // namespace

MlssShaderHandle CreateWinogradShader(KernelId kernel, const MlssConvolutionDesc& convolution,
                                      const MlssSettings& settings) {
    return std::make_unique<ConvolutionWinogradShader>(kernel, convolution, settings);
}

}  // namespace BRIVO::MLSS
